/** Calls month by month, from the first month that had any. Those without a call between them count as 0. */
import type { MonthCost } from "#common/api/usage/analytics.ts";
import { groupBy, roundUsd, sumBy } from "#common/figures.ts";
import { monthKey, startOfMonth } from "#common/periods.ts";
import type { CallReports } from "../../services/ledger/callReports.ts";

/** `days` in their order. */
export function listMonths<Row extends { day: number }>(days: readonly Row[], now: number) {
  const months: { month_key: string; rows: readonly Row[] }[] = [];
  if (!days[0]) return months;
  const byMonth = groupBy(days, ({ day }) => startOfMonth(day));
  for (let month = startOfMonth(days[0].day); month <= now; month = startOfMonth(month, 1))
    months.push({ month_key: monthKey(month), rows: byMonth.get(month) ?? [] });
  return months;
}

/** Of the last twelve months. */
export function listMonthCosts(reports: CallReports, accountId: string, now: number): MonthCost[] {
  const days = reports.group({ accountId, since: startOfMonth(now, -11) }, ["day"], ["cost_usd"]);
  return listMonths(days, now).map(({ month_key, rows }) => ({
    month_key,
    cost_usd: roundUsd(sumBy(rows, (row) => row.cost_usd)),
  }));
}
