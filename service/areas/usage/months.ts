/** An account's cost in each of the last twelve months that had calls. */
import type { MonthCost } from "#common/api/usage/analytics.ts";
import { roundUsd, sumByKey } from "#common/figures.ts";
import { monthKey, startOfMonth } from "#common/periods.ts";
import type { CallReports } from "../../services/ledger/callReports.ts";

export function listMonthCosts(reports: CallReports, accountId: string, now: number): MonthCost[] {
  const days = reports.group({ accountId, since: startOfMonth(now, -11) }, ["day"], ["cost_usd"]);
  const months = sumByKey(
    days,
    ({ day }) => monthKey(day),
    ({ cost_usd }) => cost_usd,
  );
  return [...months].map(([month_key, cost]) => ({ month_key, cost_usd: roundUsd(cost) }));
}
