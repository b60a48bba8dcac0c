/** Days and months as limits and reports count them: in UTC. Times are milliseconds since 1970. */
import type { BudgetPeriod } from "./usage.ts";

export const MINUTE_MS = 60_000;
export const HOUR_MS = 3_600_000;
export const DAY_MS = 86_400_000;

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
  if (period === "daily") return startOfDay(time);
  return period === "weekly" ? startOfWeek(time) : startOfMonth(time);
}
