/** Trace events by UTC day, so that a heading is the same in every time zone. */
import { groupBy } from "#common/figures.ts";
import { DAY_MS, dayKey } from "#common/periods.ts";
import { formatUtcDay } from "../../../lib/format.ts";
import type { TimelineEvent } from "../api.ts";

/** Events without a time come first, then the newest day. */
export function groupTraceEventsByDay(events: readonly TimelineEvent[], now = Date.now()) {
  const names = new Map([
    ["unknown", "Unknown"],
    [dayKey(now), "Today"],
    [dayKey(now - DAY_MS), "Yesterday"],
  ]);
  return [...groupBy(events, ({ occurred_at }) => occurred_at?.slice(0, 10) || "unknown")]
    .sort(([a], [b]) => (a < b ? 1 : -1))
    .map(([key, ofDay]) => ({ key, heading: names.get(key) ?? formatUtcDay(key), events: ofDay }));
}
