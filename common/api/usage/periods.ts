/** The forms in which pages name a report's period. `readPeriodStart` of the service reads all of them. */
import { z } from "zod";

const SPEND_RANGE_IDS = ["cycle", "7d", "30d", "90d"] as const;
export type SpendRange = (typeof SPEND_RANGE_IDS)[number];
export const spendRange = z.enum(SPEND_RANGE_IDS).default("30d");

export const dayWindow = z.enum(["7d", "30d", "90d", "365d"]);
export type DayWindow = z.output<typeof dayWindow>;

export const dayCount = z.coerce.number<number>().int().min(1).max(365).default(30);
export const instant = z.iso.datetime({ offset: true });
