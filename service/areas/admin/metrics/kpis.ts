/** The indicators that the ledger can give. Routing by the crowd and the quality of retrieval are not measured. */
import type { KpiAlert, KpiSnapshot } from "#common/api/admin/metrics.ts";
import { roundTo, roundUsd, sumBy } from "#common/figures.ts";
import { isVendorId } from "#common/vendors.ts";
import { isoDate } from "#node/commands.ts";
import { describeModel } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";

/** The graver level first: a KPI gets one alert. */
const THRESHOLDS = [
  { kpi: "escalation_rate", level: "critical", above: 0.3 },
  { kpi: "escalation_rate", level: "warning", above: 0.15 },
  { kpi: "escalation_success_rate", level: "critical", below: 0.5 },
  { kpi: "escalation_success_rate", level: "warning", below: 0.8 },
] as const;

function listAlerts(kpis: KpiSnapshot["kpis"]): KpiAlert[] {
  const alerts: KpiAlert[] = [];
  for (const rule of THRESHOLDS) {
    const { kpi, level } = rule;
    const value = kpis[kpi];
    if (value === undefined || alerts.some((alert) => alert.kpi === kpi)) continue;
    if ("above" in rule ? value > rule.above : value < rule.below)
      alerts.push({ kpi, level, value, threshold: "above" in rule ? rule.above : rule.below });
  }
  return alerts;
}

export function createKpis({ db, now, use }: ServiceContext) {
  const reports = use(createCallReports);
  // A turn has escalated when another call followed a failed one.
  const selectEscalations = db.prepare<[number], { escalated: number; rescued: number }>(
    `SELECT count(*) AS escalated, total(rescued) AS rescued FROM (
       SELECT max(later.status = 'ok') AS rescued FROM calls AS failed INDEXED BY calls_failed
       CROSS JOIN calls AS later ON later.account_id = failed.account_id AND later.turn_id = failed.turn_id AND later.key > failed.key
       WHERE failed.status = 'error' AND failed.purpose != 'memory' AND failed.at >= ?
       GROUP BY failed.account_id, failed.turn_id
     )`,
  );

  /** How much of the models' windows the average call filled. Models whose window is not known are left out. */
  function measureContextUse(since: number): number | undefined {
    const known = reports
      .group({ since, only: "answered" }, ["vendor", "model"], ["calls", "tokens_in"])
      .flatMap(({ vendor, model, calls, tokens_in }) => {
        const { contextWindow } = isVendorId(vendor) ? describeModel({ vendor, modelId: model }) : {};
        return contextWindow ? { calls, windows: tokens_in / contextWindow } : [];
      });
    const calls = sumBy(known, (row) => row.calls);
    return calls > 0 ? roundTo(sumBy(known, (row) => row.windows) / calls, 4) : undefined;
  }

  return (since: number): KpiSnapshot => {
    const { calls, turns, rated, liked, liked_cost_usd, tokens_in, context_dedup_tokens } = reports.sum(
      { since },
      ["calls", "turns", "rated", "liked", "liked_cost_usd", "tokens_in", "context_dedup_tokens"],
    );
    const [context_utilization, wholeInput] = [measureContextUse(since), tokens_in + context_dedup_tokens];
    const { escalated = 0, rescued = 0 } = selectEscalations.get(since) ?? {};
    const kpis = {
      ...(turns > 0 && { escalation_rate: roundTo(escalated / turns, 4) }),
      ...(escalated > 0 && { escalation_success_rate: roundTo(rescued / escalated, 4) }),
      ...(liked > 0 && { avg_cost_per_satisfactory: roundUsd(liked_cost_usd / liked) }),
      ...(context_utilization !== undefined && { context_utilization }),
      ...(wholeInput > 0 && { dedup_rate: roundTo(context_dedup_tokens / wholeInput, 4) }),
      total_events: calls,
      model_rank_sample_count: rated,
    };
    return { computed_at: isoDate(now()), kpis, alerts: listAlerts(kpis) };
  };
}
