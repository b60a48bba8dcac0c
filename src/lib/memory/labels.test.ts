/*
 * Pins the wording of a memory's age at the points where the unit changes, and the fallbacks of
 * its title.
 */
import { expect, it } from "vitest";
import { memoryAgeLabel, memoryTitle } from "./labels.ts";

it.each([
  [0, "Added today"],
  [1, "Added yesterday"],
  [29, "Added 29 days ago"],
  [45, "Added 1 month ago"],
  [359, "Added 11 months ago"],
  [360, "Added 1 year ago"],
  [720, "Added 2 years ago"],
])("after %i days a memory reads %s", (days, label) => {
  // "never" does not parse, so the age counts from updated_at, here the epoch; the second argument
  // is then simply the days in milliseconds.
  expect(
    memoryAgeLabel({ created_at: "never", updated_at: new Date(0).toISOString() }, days * 86_400_000),
  ).toBe(label);
});

it("what an old chat said is as old as that chat", () => {
  const memory = { created_at: "2026-05-01T08:00:00Z", said_at: "2023-04-01T08:00:00Z" };
  expect(memoryAgeLabel(memory, Date.parse("2026-05-01T09:00:00Z"))).toBe("Said 3 years ago");
  expect(memoryAgeLabel({ ...memory, said_at: memory.created_at }, Date.parse("2026-05-03T09:00:00Z"))).toBe(
    "Added 2 days ago",
  );
});

it("titles a memory without a summary by the opening of its body", () => {
  // The opening {"a":" takes 6 characters, which leaves 74 of the 80 for the x's.
  expect(memoryTitle({ summary: " ", body: { a: "x".repeat(90) } })).toBe(`{"a":"${"x".repeat(74)}…`);
  expect(memoryTitle({})).toBe("Memory record");
});
