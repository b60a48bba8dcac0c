import { expect, test } from "vitest";
import { cutBeforeSecret } from "./cutBeforeSecret.ts";

test.each([
  ["geese", 3, "gee"],
  ["a🚀b", 2, "a"],
  ["a🚀b", 3, "a🚀"],
  ["Ask ada@example.org", 8, "Ask "],
])("of %j at most %i characters are kept, and nothing is split that belongs together", (text, max, kept) => {
  expect(cutBeforeSecret(text, max)).toBe(kept);
});
