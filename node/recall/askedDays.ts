/** The days that a question names, such as "yesterday", "last week", "on Monday", "on 5 October", "in March" or "in 2024". */
import { DAY_MS, MINUTE_MS, readWallClock } from "#common/periods.ts";
import { DAY_OF_MONTH, findDaysElsewhere, type NamedDays } from "./daysElsewhere.ts";

export interface Period {
  readonly from: number;
  readonly to: number;
}

const WEEKDAYS = ["sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"];
const MONTHS = "january february march april may june july august september october november december".split(
  " ",
);
/** What was said "last week" may be ten days old. */
const AGO: Record<string, readonly [first: number, last: number]> = {
  today: [0, 0],
  yesterday: [1, 1],
  "last night": [1, 1],
  "this week": [6, 0],
  "last week": [13, 3],
  "this month": [30, 0],
  "last month": [61, 14],
};
/** "5 October", "the 5th of October" and "October 5th". */
const DAY = `(${DAY_OF_MONTH})(?:st|nd|rd|th)?`;
const NAMED = new RegExp(
  `\\b(?:(${Object.keys(AGO).join("|")})|(?:on|last) (${WEEKDAYS.join("|")})|(in|last|on(?: the)?(?: ${DAY}(?: of)?)?) (${MONTHS.join("|")})(?: ${DAY}\\b)?(?:,? (?:of )?(\\d{4}|last year))?)\\b`,
  "i",
);
const NAMED_YEAR = /\b(?:(?:in|during|from|of) ((?:19|20)\d\d)|(last year))\b/i;
/** Only such a question means when something was said, and not when something is. */
const ASKS_FOR_PAST = /\b(?:did|said|told|asked|talked|spoke|discussed|were|was|wrote|mentioned)\b/i;

/** Early in a week or month, the last one ended only days ago. */
function countDaysSince(ago: string, date: Date): number {
  if (ago === "last month") return date.getUTCDate();
  return ago === "last week" ? ((date.getUTCDay() + 6) % 7) + 1 : Number.POSITIVE_INFINITY;
}

/** Without a time zone, the days of this computer. */
export function readAskedDays(question: string, now: number, timeZone?: string): Period | undefined {
  const ahead = Math.round((readWallClock(now, timeZone) - now) / MINUTE_MS) * MINUTE_MS;
  const period = readDays(question, now + ahead);
  return period && { from: period.from - ahead, to: period.to - ahead };
}

function findYear(question: string): NamedDays | undefined {
  const [isNamed, figures] = NAMED_YEAR.exec(question) ?? [];
  return isNamed ? { year: figures ? Number(figures) : "last" } : undefined;
}

function findDays(question: string): NamedDays | undefined {
  const asksForPast = ASKS_FOR_PAST.test(question);
  const found = asksForPast && NAMED.exec(question.toLowerCase());
  // "Was" asks in German too, and may name a month beside the year.
  if (!found) return findDaysElsewhere(question) ?? (asksForPast ? findYear(question) : undefined);
  const [, ago, weekday, which, dayBefore, month, dayAfter, year] = found;
  const day = dayBefore ?? dayAfter;
  return {
    ago,
    weekday: weekday ? WEEKDAYS.indexOf(weekday) : undefined,
    month: month ? MONTHS.indexOf(month) : undefined,
    day: day ? Number(day) : undefined,
    isLast: which === "last",
    year: year === "last year" ? "last" : year ? Number(year) : undefined,
  };
}

/** `now` and the period are what the clocks show, as times in UTC. */
function readDays(question: string, now: number): Period | undefined {
  const { ago, weekday, month, day, isLast = false, year } = findDays(question) ?? {};
  const [today, date] = [Math.floor(now / DAY_MS) * DAY_MS, new Date(now)];
  const days = (first: number, last: number): Period => ({
    from: today - first * DAY_MS,
    to: today + (1 - last) * DAY_MS,
  });
  if (ago) {
    const [first, last] = AGO[ago] as readonly [number, number];
    return days(first, Math.min(last, countDaysSince(ago, date)));
  }
  if (weekday !== undefined) {
    const back = (date.getUTCDay() - weekday + 6) % 7;
    return days(back + 1, back + 1);
  }
  const thisYear = date.getUTCFullYear();
  if (month === undefined) {
    const whole = year === "last" ? thisYear - 1 : year;
    return whole === undefined ? undefined : { from: Date.UTC(whole, 0), to: Date.UTC(whole + 1, 0) };
  }
  // In January, "last January" is a year ago.
  const isOfLastYear =
    month + Number(isLast) > date.getUTCMonth() ||
    (day !== undefined && Date.UTC(thisYear, month, day) > today);
  const ofYear = year === "last" ? thisYear - 1 : (year ?? thisYear - Number(isOfLastYear));
  if (day !== undefined) return { from: Date.UTC(ofYear, month, day), to: Date.UTC(ofYear, month, day + 1) };
  return { from: Date.UTC(ofYear, month), to: Date.UTC(ofYear, month + 1) };
}
