/** The time ranges of the usage pages. */
const DEFAULT_RANGE = { id: "30d", label: "30 days", hours: 720 } as const;

export const TIME_RANGES = [
  { id: "1h", label: "Last hour", hours: 1 },
  { id: "24h", label: "24 hours", hours: 24 },
  { id: "7d", label: "7 days", hours: 168 },
  DEFAULT_RANGE,
  { id: "90d", label: "90 days", hours: 2160 },
  { id: "all", label: "All time", hours: null },
] as const;

export type TimeRangeId = (typeof TIME_RANGES)[number]["id"];

/** An unknown id counts as 30 days. */
export const findTimeRange = (id: string) => TIME_RANGES.find((range) => range.id === id) ?? DEFAULT_RANGE;

/** The range's bounds as ISO times; `since` is null for all time. */
export function resolveTimeRange(
  id: string,
  now = Date.now(),
): { since: string | null; until: string; label: string } {
  const { hours, label } = findTimeRange(id);
  return {
    since: hours === null ? null : new Date(now - hours * 3_600_000).toISOString(),
    until: new Date(now).toISOString(),
    label,
  };
}
