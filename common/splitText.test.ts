/*
 * Holds splitText to its limit and checks that the joined parts give back the text.
 */
import { expect, test } from "vitest";
import { splitText } from "./splitText.ts";

test("a long text is split at its lines, and loses no word", () => {
  const lines = Array.from({ length: 900 }, (_, at) => `Line ${at} of the answer`);
  const parts = splitText(lines.join("\n"), 4_096);
  expect(parts.every((part) => part.length <= 4_096)).toBe(true);
  expect(parts.join("\n").split("\n")).toEqual(lines);
  // After 4,095 letters the limit falls between the two halves of the first duck, where a plain
  // cut would break it.
  const emoji = `${"a".repeat(4_095)}${"🦆".repeat(3_000)}`;
  for (const part of splitText(emoji, 4_096)) {
    expect(part.length).toBeLessThanOrEqual(4_096);
    expect(part, "half an emoji").not.toMatch(/\p{Surrogate}/u);
  }
  expect(splitText(emoji, 4_096).join("")).toBe(emoji);
});
