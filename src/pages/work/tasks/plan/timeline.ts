/** Lays the plan's tasks on one axis of time, and writes their dates. */
import type { WorkPlanEntry } from "#common/api/work/tasks.ts";
import { DAY_MS } from "#common/periods.ts";
import { isCalendarDay } from "#common/work.ts";

/**
 * Turns dates of tasks into bars on a shared axis, and into text for readers. Both go through
 * `readTime`, which makes missing and unreadable dates undefined. Tasks without a due date are
 * returned apart from the bars.
 */
const MIN_BAR_WIDTH = 1.5;
const LOCAL_DAY = new Intl.DateTimeFormat();
const UTC_DAY = new Intl.DateTimeFormat(undefined, { timeZone: "UTC" });

function readTime(text: string | null | undefined): number | undefined {
  const time = Date.parse(text ?? "");
  return Number.isNaN(time) ? undefined : time;
}

export function formatDueDate(text: string | null | undefined): string {
  const time = readTime(text);
  // Calendar days are written in UTC; in a zone west of it, midnight UTC would show as the day
  // before.
  return time === undefined ? "No due date" : (isCalendarDay(time) ? UTC_DAY : LOCAL_DAY).format(time);
}

/** Positions and widths are percentages of the axis. */
export function timelineLayout(entries: readonly WorkPlanEntry[], now = Date.now()) {
  const timed = entries.map((entry) => ({
    entry,
    start: readTime(entry.start_at),
    end: readTime(entry.due_at),
  }));
  const times = timed.flatMap(({ start, end }) => [start, end]).filter((time) => time !== undefined);
  const undated = timed.filter(({ end }) => end === undefined).map(({ entry }) => entry);
  if (times.length === 0) return { from: null, to: null, bars: [], undated };

  // Including now and a day later keeps the span at one day or more, so `positionOf` never divides
  // by zero.
  const [from, to] = [Math.min(...times, now), Math.max(...times, now + DAY_MS)];
  const positionOf = (time: number) => Math.round(((time - from) / (to - from)) * 1_000) / 10;
  const bars = timed.flatMap(({ entry, start, end }) => {
    if (end === undefined) return [];
    // A missing start, or one after the due date, puts the bar at the due date with the minimum
    // width.
    const left = positionOf(Math.min(start ?? end, end));
    return { entry, left, width: Math.max(positionOf(end) - left, MIN_BAR_WIDTH), overdue: entry.overdue };
  });
  return {
    from: new Date(from).toISOString(),
    to: new Date(to).toISOString(),
    todayAt: positionOf(now),
    bars,
    undated,
  };
}
