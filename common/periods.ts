/** Days and months as limits and reports count them: in UTC. Times are milliseconds since 1970. */
import type { BudgetPeriod } from "./usage.ts";

export const MINUTE_MS = 60_000;
export const HOUR_MS = 3_600_000;
export const DAY_MS = 86_400_000;
/** How long a code counts that pairs two computers. */
export const PAIRING_CODE_MS = 10 * MINUTE_MS;

export const startOfDay = (time: number): number => Math.floor(time / DAY_MS) * DAY_MS;

/** Weeks begin on Monday. */
export const startOfWeek = (time: number): number =>
  startOfDay(time) - ((new Date(time).getUTCDay() + 6) % 7) * DAY_MS;

/** With `offset`, of the month that many months later. */
export function startOfMonth(time: number, offset = 0): number {
  const date = new Date(time);
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + offset, 1);
}

/** Nothing is billed here, so a cycle is the calendar month. */
export function startOfBudgetPeriod(period: BudgetPeriod, time: number): number {
  switch (period) {
    case "daily":
      return startOfDay(time);
    case "weekly":
      return startOfWeek(time);
    case "monthly":
    case "cycle":
      return startOfMonth(time);
  }
}

export function endOfBudgetPeriod(period: BudgetPeriod, time: number): number {
  switch (period) {
    case "daily":
      return startOfDay(time) + DAY_MS;
    case "weekly":
      return startOfWeek(time) + 7 * DAY_MS;
    case "monthly":
    case "cycle":
      return startOfMonth(time, 1);
  }
}

/** "2026-01-31" */
export const dayKey = (time: number): string => new Date(time).toISOString().slice(0, 10);
/** "2026-01" */
export const monthKey = (time: number): string => dayKey(time).slice(0, 7);

/** What the clocks of that time zone show, as a time in UTC. Without one, those of this computer. */
export const readWallClock = (time: number, timeZone?: string): number =>
  Date.parse(`${new Date(time).toLocaleString("sv-SE", { timeZone }).replace(" ", "T")}Z`);

/** The start of every day or week from the one that begins at `first` up to `last`. */
export const listSteps = (first: number, last: number, step = DAY_MS): number[] =>
  Array.from({ length: Math.max(0, Math.floor((last - first) / step) + 1) }, (_, n) => first + n * step);

/**
 * Where a report's period starts, for every form in which pages name one: "cycle", days as 30 or "30d" (today and the
 * 29 before it), an ISO time, and 0 or nothing for all time.
 */
export function readPeriodStart(period: string | number | undefined, now: number): number {
  if (!period) return 0;
  if (period === "cycle") return startOfMonth(now);
  if (/^\d+d?$/.test(String(period)))
    return startOfDay(now) - (Number.parseInt(String(period), 10) - 1) * DAY_MS;
  const time = Date.parse(String(period));
  // A longer period is counted in whole days, so that "30 days" gives the same figures on every page.
  return now - time > 2 * DAY_MS ? Math.ceil(time / DAY_MS) * DAY_MS : time;
}

/** A calendar quarter, as "2026-Q3". It names the same days whenever a report is repeated. */
export type Quarter = `${number}-Q${number}`;
export const QUARTER_PATTERN = /^(\d{4})-Q([1-4])$/;

export const quarterOf = (time: number): Quarter => {
  const date = new Date(time);
  return `${date.getUTCFullYear()}-Q${Math.floor(date.getUTCMonth() / 3) + 1}`;
};

/** The present quarter and eleven before it: a tax return can ask for the year before last. */
export const listQuarters = (now: number): Quarter[] =>
  Array.from({ length: 12 }, (_, n) => quarterOf(startOfMonth(now, -3 * n)));

/** A period with its end, which only a quarter has. */
export function readPeriod(
  period: string | number | undefined,
  now: number,
): { since: number; until?: number } {
  const [, year, quarter] = QUARTER_PATTERN.exec(String(period)) ?? [];
  if (!year) return { since: readPeriodStart(period, now) };
  const month = (Number(quarter) - 1) * 3;
  return { since: Date.UTC(Number(year), month), until: Date.UTC(Number(year), month + 3) };
}

/** The start of the last day that a period has had so far. */
export const lastDayOf = ({ until = Infinity }: { until?: number }, now: number): number =>
  startOfDay(Math.min(now, until - 1));
