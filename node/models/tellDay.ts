/** What a model is told of time: which day it is, and on which days the earlier messages of its chat were written. */
import { describeDays } from "../recall/passages.ts";

/** Models know no date: what "next Friday" means, and whether a dated memory lies ahead or behind, would be a guess. */
export const tellDay = (now: number, timeZone?: string): string =>
  `Today is ${new Date(now).toLocaleDateString("en-GB", { dateStyle: "full", timeZone })}${timeZone === "UTC" ? " in UTC" : ""}.`;

const MOST_DAYS = 10;

/**
 * A chat goes on for days, and none of its messages says when it was written: "my flight is tomorrow" would mean another
 * day each time. `askedAt` are the times of its earlier questions, the oldest first. Empty where all are of today.
 */
export function tellEarlierDays(askedAt: readonly number[], now: number, timeZone?: string): string {
  const dayOf = (at: number) => describeDays(at, at, timeZone);
  const days = askedAt.map(dayOf).reverse();
  if (days.every((day) => day === dayOf(now))) return "";
  const counts = [...new Set(days)]
    .slice(0, MOST_DAYS)
    .map((day) => `${days.filter((one) => one === day).length} of ${day}`);
  return [
    `The user's earlier messages in this chat, counted back from the latest: ${counts.join(", ")}.`,
    'What one of them calls "today" or "tomorrow" counts from its own day.',
  ].join(" ");
}
