/*
 * Checks where amounts and ages change their form and how time ranges resolve, against one fixed
 * moment.
 */
import { expect, it } from "vitest";
import { formatRelativeTime, formatUsd } from "./format.ts";
import { resolveTimeRange } from "./timeRanges.ts";

/**
 * Months count from 0, so this is 31 March, and 30 days earlier is 1 March.
 */
const NOW = Date.UTC(2026, 2, 31);

it.each([
  ["0.5", "$0.50"],
  [0.009, "$0.0090"],
  [0.125, "$0.13"],
  [-3, "-$3.0000"],
  ["much", "$0.00"],
  [null, "$0.00"],
])("%s dollars read %s", (amount, text) => expect(formatUsd(amount)).toBe(text));

// Minutes are rounded first: 3570 seconds are 59.5 minutes, so 60, which already reads as an hour.
it.each([
  [29, "just now"],
  [30, "1m ago"],
  [3570, "1h ago"],
  [5400, "2h ago"],
])("%d seconds ago reads %s", (seconds, text) =>
  expect(formatRelativeTime(NOW - seconds * 1000, NOW)).toBe(text),
);

it("takes an unknown time range for 30 days, and gives all time no start", () => {
  expect(resolveTimeRange("2w", NOW)).toEqual({
    since: "2026-03-01T00:00:00.000Z",
    until: "2026-03-31T00:00:00.000Z",
    label: "30 days",
  });
  expect(resolveTimeRange("all", NOW).since).toBeNull();
});
