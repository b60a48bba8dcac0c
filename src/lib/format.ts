/** Amounts, counts and times as the usage pages and the chat write them. */

/** Rounds up: 1,001 tokens read "2k". */
export function formatTokens(count: number): string {
  if (count >= 1_000_000) return `${Math.ceil(count / 1_000_000)}M`;
  if (count >= 1000) return `${Math.ceil(count / 1000)}k`;
  return String(count);
}

/** Two decimals, or four below a cent. What is not a number counts as 0. */
export function formatUsd(amount: unknown): string {
  const dollars = Number(amount) || 0;
  return `$${dollars.toFixed(dollars === 0 || dollars >= 0.01 ? 2 : 4)}`;
}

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
