/** Figures and times in the user's own format. */
import { formatDecimal, formatFixedUsd } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";

export const formatCount = (value: number | undefined): string => (value ?? 0).toLocaleString();

export const formatMoney = (dollars = 0): string => formatFixedUsd(dollars, 2);

/** Date and time of day. */
export const formatDateTime = (time: string | number): string => new Date(time).toLocaleString();

export const formatDate = (time: string): string => new Date(time).toLocaleDateString();

const SIZE_UNITS = ["kilobytes", "megabytes", "gigabytes", "terabytes"] as const;

/** A size with its unit spelled out; `largest` is the last unit that is used. */
export function formatSize(bytes: unknown, largest: (typeof SIZE_UNITS)[number] = "terabytes"): string {
  const size = Number.isFinite(bytes) ? (bytes as number) : 0;
  if (size < 1024) return pluralize(Math.max(0, Math.round(size)), "byte");
  let amount = size / 1024;
  let unit = 0;
  while (amount >= 1024 && SIZE_UNITS[unit] !== largest) {
    amount /= 1024;
    unit += 1;
  }
  return `${formatDecimal(amount, amount < 10 ? 1 : 0)} ${SIZE_UNITS[unit]}`;
}
