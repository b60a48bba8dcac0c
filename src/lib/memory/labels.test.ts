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
  expect(
    memoryAgeLabel({ created_at: "never", updated_at: new Date(0).toISOString() }, days * 86_400_000),
  ).toBe(label);
});

it("titles a memory without a summary by the opening of its body", () => {
  expect(memoryTitle({ summary: " ", body: { a: "x".repeat(90) } })).toBe(`{"a":"${"x".repeat(74)}…`);
  expect(memoryTitle({})).toBe("Memory record");
});
