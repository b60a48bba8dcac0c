/** Counts, dates and times as the collaboration pages write them. */
import { formatDate } from "../../../lib/format.ts";

/** For whoever leaves: members alone can delete something. */
export const WORDS_STAY =
  "What you wrote there stays for the others. Once you have left, you can no longer delete it.";

const CLOCK = new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit" });
export const formatClock = (at: string): string => CLOCK.format(new Date(at));

const DAY = new Intl.DateTimeFormat(undefined, {
  weekday: "long",
  day: "numeric",
  month: "long",
  year: "numeric",
});
/** The reader's own calendar day. */
export const formatDay = (at: string): string => DAY.format(new Date(at));

/** Whole minutes, hours or days within a month, then the date. */
export function formatRelativeTime(at: string, now = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(at)) / 60_000);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  if (minutes < 1_440) return `${Math.floor(minutes / 60)}h ago`;
  return minutes < 30 * 1_440 ? `${Math.floor(minutes / 1_440)}d ago` : formatDate(at);
}
