/** The stretch of time that a question names, in UTC like every report. */
import { DAY_MS, startOfDay, startOfMonth, startOfWeek } from "#common/periods.ts";

export interface AskedPeriod {
  /** As it reads at the end of a sentence. */
  readonly name: string;
  readonly from: number;
  readonly until: number;
}

const MONTHS = "January February March April May June July August September October November December".split(
  " ",
);
/** "May" is a month only after "in". */
const MONTH_PATTERNS = MONTHS.map((name) => new RegExp(`\\b${name === "May" ? "in may" : name}\\b`, "i"));
const DAYS_PER_UNIT: Readonly<Record<string, number>> = { day: 1, week: 7, month: 30, year: 365 };

export function readAskedPeriod(question: string, now: number): AskedPeriod | undefined {
  const text = question.toLowerCase();
  const date = new Date(now);
  const [today, month, year] = [startOfDay(now), startOfMonth(now), date.getUTCFullYear()];
  const monday = startOfWeek(now);
  const period = (name: string, from: number, until = today + DAY_MS) => ({ name, from, until });

  const [, count, unit = ""] = /(\d{1,4}) (day|week|month|year)/.exec(text) ?? [];
  const days = Number(count) * (DAYS_PER_UNIT[unit] ?? 0);
  if (days > 0) return period(days === 1 ? "today" : `in the last ${days} days`, today - (days - 1) * DAY_MS);

  const named = MONTH_PATTERNS.findIndex((pattern) => pattern.test(text));
  const namedYear = Number(/\b20\d\d\b/.exec(text)?.[0]);
  if (named >= 0) {
    const itsYear = namedYear || (named > date.getUTCMonth() ? year - 1 : year);
    return period(`in ${MONTHS[named]} ${itsYear}`, Date.UTC(itsYear, named), Date.UTC(itsYear, named + 1));
  }
  if (namedYear) return period(`in ${namedYear}`, Date.UTC(namedYear, 0), Date.UTC(namedYear + 1, 0));
  if (/\b(ever|all time|so far in total|altogether)\b/.test(text)) return period("since you began", 0);

  return [
    period("today", today),
    period("yesterday", today - DAY_MS, today),
    period("this week", monday),
    period("last week", monday - 7 * DAY_MS, monday),
    period("this month", month),
    period("last month", startOfMonth(month - 1), month),
    period("this year", Date.UTC(year, 0)),
    period("last year", Date.UTC(year - 1, 0), Date.UTC(year, 0)),
  ].find(({ name }) => text.includes(name));
}
