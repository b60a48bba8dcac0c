/** Where a month will end if the last seven days go on as they were. */
import type { Forecast } from "#common/api/usage/costs.ts";
import { roundTo, roundUsd, sumBy } from "#common/figures.ts";
import { DAY_MS, readPeriodStart, startOfMonth } from "#common/periods.ts";
import type { CallReports, CallScope } from "../../services/ledger/callReports.ts";

/**
 * This must stay no longer than CONFIDENCE_DAYS. The query in forecastMonth reaches back to the
 * month's start or fourteen days, so a longer burn window could begin before the first row it
 * read.
 */
const BURN_DAYS = 7;
/** Confidence is the share of this many days that saw use. */
const CONFIDENCE_DAYS = 14;

export function forecastMonth(reports: CallReports, owner: CallScope, now: number) {
  const [monthStart, burnStart] = [startOfMonth(now), readPeriodStart(BURN_DAYS, now)];
  const confidenceStart = readPeriodStart(CONFIDENCE_DAYS, now);
  // One query serves all the sums below. On the 3rd, fourteen days reach into the month before and
  // set the start; on the 28th, the month's own start is the earlier one.
  const since = Math.min(monthStart, confidenceStart);
  const days = reports.group({ ...owner, since }, ["day"], ["cost_usd", "tokens"]);
  const sumSince = (start: number, metric: "cost_usd" | "tokens") =>
    sumBy(days, (row) => (row.day >= start ? row[metric] : 0));
  // A fraction, as the rest of today counts too: noon on the 21st of a 30-day month leaves 9.5
  // days.
  const daysLeft = (startOfMonth(now, 1) - now) / DAY_MS;
  // Spent so far plus the daily burn for the time left. With 30 dollars this month, 14 in the burn
  // window and 9.5 days left, that is 30 + 14 / 7 * 9.5 = 49.
  const project = (metric: "cost_usd" | "tokens") =>
    sumSince(monthStart, metric) + (sumSince(burnStart, metric) / BURN_DAYS) * daysLeft;

  const forecast: Forecast = {
    projected_cost_usd: roundUsd(project("cost_usd")),
    projected_tokens: Math.round(project("tokens")),
    confidence: roundTo(days.filter(({ day }) => day >= confidenceStart).length / CONFIDENCE_DAYS, 2),
  };
  return {
    forecast,
    monthUsd: roundUsd(sumSince(monthStart, "cost_usd")),
    dailyUsd: roundUsd(sumSince(burnStart, "cost_usd") / BURN_DAYS),
  };
}
