/** The forms in which pages name a report's period. `readPeriod` reads all of them. */
import { z } from "zod";
import { QUARTER_PATTERN, type Quarter } from "../../periods.ts";

const SPEND_RANGE_IDS = ["cycle", "7d", "30d", "90d"] as const;
export const quarter = z.custom<Quarter>(
  (value) => typeof value === "string" && QUARTER_PATTERN.test(value),
  "A quarter is written as 2026-Q3.",
);
export type SpendRange = (typeof SPEND_RANGE_IDS)[number] | Quarter;
export const spendRange = z.union([z.enum(SPEND_RANGE_IDS), quarter]).default("30d");

export const dayWindow = z.enum(["7d", "30d", "90d", "365d"]);
export type DayWindow = z.output<typeof dayWindow>;

/** Of a report that is handed on: it must come out the same later, which only a quarter's does. */
export const reportPeriod = z.union([dayWindow, quarter]);
export type ReportPeriod = z.output<typeof reportPeriod>;

export const dayCount = z.coerce.number<number>().int().min(1).max(365).default(30);
export const instant = z.iso.datetime({ offset: true });
