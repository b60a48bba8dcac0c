/** Amounts, counts and times as several areas write them. */
import { formatDecimal, formatFixedUsd } from "#common/figures.ts";

/** Two decimals, or four below a cent. What is not a number counts as 0. */
export function formatUsd(amount: unknown): string {
  const dollars = Number(amount) || 0;
  return formatFixedUsd(dollars, dollars === 0 || dollars >= 0.01 ? 2 : 4);
}

/** What a time of day means where nobody has named a time zone. */
export const browserTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

export const formatMilliseconds = (duration: number): string => `${duration} milliseconds`;

/** Rounded minutes or hours within a day, then the date and time. */
export function formatRelativeTime(at: string | number | null | undefined, now = Date.now()): string {
  if (!at) return "—";
  const time = new Date(at);
  const minutes = Math.round((now - time.getTime()) / 60_000);
  if (Number.isNaN(minutes)) return "—";
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  if (minutes < 1440) return `${Math.round(minutes / 60)}h ago`;
  return time.toLocaleString();
}

type Figure = number | null | undefined;

/** Dollars with a fixed number of decimals. */
export const formatDollars = (amount: Figure, decimals = 4): string => formatFixedUsd(amount ?? 0, decimals);

/** 1,500 reads "1.5K" and 2,000,000 "2.0M". A missing count reads "—". */
export function formatCompactCount(count: Figure): string {
  if (count === null || count === undefined) return "—";
  if (count >= 1_000_000) return `${formatDecimal(count / 1_000_000)}M`;
  return count >= 1000 ? `${formatDecimal(count / 1000)}K` : String(Math.round(count));
}

/** A fraction as per cent with one decimal. A missing one reads "—". */
export const formatPercent = (fraction: Figure): string =>
  fraction === null || fraction === undefined ? "—" : `${formatDecimal(fraction * 100)}%`;

export const formatDateTime = (at: string | null | undefined): string =>
  at ? new Date(at).toLocaleString() : "—";

/** "2026-03-05" reads "Mar 5" in every time zone. What is no date stays as it is. */
export function formatUtcDay(day: string): string {
  const date = new Date(day);
  return Number.isNaN(date.getTime())
    ? day
    : date.toLocaleDateString(undefined, { month: "short", day: "numeric", timeZone: "UTC" });
}

/** A moment of these days, to the minute and in the user's own time: "Mon, Jun 14, 1:00 AM". */
export const formatStart = (time: string): string =>
  new Date(time).toLocaleString(undefined, {
    weekday: "short",
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });

export const formatDate = (time: string): string => new Date(time).toLocaleDateString();
