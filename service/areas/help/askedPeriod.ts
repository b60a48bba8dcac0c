/** The stretch of time that a question names, in UTC like every report. */
import { DAY_MS, startOfDay, startOfMonth, startOfWeek } from "#common/periods.ts";

export interface AskedPeriod {
  /** As it reads at the end of a sentence. */
  readonly name: string;
  readonly from: number;
  readonly until: number;
  /** The question without the words that named it. */
  readonly rest: string;
}

const MONTHS = "January February March April May June July August September October November December".split(
  " ",
);
/** "May" is a month only after "in". */
const MONTH = new RegExp(`\\b(?:in )?(${MONTHS.join("|")})(?: (20\\d\\d))?\\b|\\bin (20\\d\\d)\\b`, "i");
const DAYS_PER_UNIT: Readonly<Record<string, number>> = { day: 1, week: 7, month: 30, year: 365 };
const COUNTED =
  /\b(?:(?:in|over|during|within) )?(?:the )?(?:last|past) (?:(\d{1,4}) )?(day|week|month|year)s?\b/;

export function readAskedPeriod(question: string, now: number): AskedPeriod | undefined {
  const text = question.toLowerCase().replace(/\bprevious (week|month|year)\b/, "last $1");
  const date = new Date(now);
  const [today, month, year] = [startOfDay(now), startOfMonth(now), date.getUTCFullYear()];
  const monday = startOfWeek(now);
  const period = (words: string, name: string, from: number, until = today + DAY_MS): AskedPeriod => ({
    ...{ name, from, until },
    rest: text.replace(words, " "),
  });

  const [counted = "", count, unit = ""] = COUNTED.exec(text) ?? [];
  // "The past month" is thirty days, "last month" the one before this.
  const days = Number(count ?? (counted.includes("past") ? 1 : 0)) * (DAYS_PER_UNIT[unit] ?? 0);
  if (days > 0)
    return period(counted, days === 1 ? "today" : `in the last ${days} days`, today - (days - 1) * DAY_MS);

  const [named = "", monthName = "", itsYear, onlyYear] = MONTH.exec(text) ?? [];
  const at = MONTHS.findIndex((name) => name.toLowerCase() === monthName);
  if (at >= 0 && (monthName !== "may" || named.startsWith("in "))) {
    const ofYear = Number(itsYear) || (at > date.getUTCMonth() ? year - 1 : year);
    return period(named, `in ${MONTHS[at]} ${ofYear}`, Date.UTC(ofYear, at), Date.UTC(ofYear, at + 1));
  }
  if (onlyYear) return period(named, named, Date.UTC(Number(onlyYear), 0), Date.UTC(Number(onlyYear) + 1, 0));
  const [always] =
    /\b(ever|(of )?all time|so far|in total|altogether|since i (began|started))\b/.exec(text) ?? [];
  if (always) return period(always, "since you began", 0);

  const calendar = [
    ["today", today],
    ["yesterday", today - DAY_MS, today],
    ["this week", monday],
    ["last week", monday - 7 * DAY_MS, monday],
    ["this month", month],
    ["last month", startOfMonth(month - 1), month],
    ["this year", Date.UTC(year, 0)],
    ["last year", Date.UTC(year - 1, 0), Date.UTC(year, 0)],
  ] as const;
  const found = calendar.find(([name]) => text.includes(name));
  return found && period(found[0], found[0], found[1], found[2]);
}
