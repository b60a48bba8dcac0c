/*
 * Checks that stored AI preferences survive being read and written again, and which time zone
 * names are accepted.
 */
import { expect, test } from "vitest";
import { formatAIPreference, isTimeZone, parseAIPreference } from "./preferences.ts";

// "mistral" isn't among the vendors that count without a prefix, so it falls back to "multi-auto",
// while "openai" gains "solo:".
test.each([
  [undefined, "multi-auto"],
  ["auto", "multi-auto"],
  ["mistral", "multi-auto"],
  ["multi-manual", "multi-manual"],
  ["openai", "solo:openai"],
  ["solo:local", "solo:local"],
  ["solo-smart:google", "solo-smart:google"],
])("the AI preference %s is saved again as %s", (stored, saved) => {
  const { mode, vendor } = parseAIPreference(stored);
  expect(formatAIPreference(mode, vendor)).toBe(saved);
});

test("time zones count by what the platform accepts, not by its list", () => {
  expect(["UTC", "Asia/Kolkata", "Europe/Kyiv"].every(isTimeZone)).toBe(true);
  expect(["", "Mars/Olympus"].some(isTimeZone)).toBe(false);
});
