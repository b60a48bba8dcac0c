/** Indicators over all accounts, for administrators. Rates are fractions. */
import { z } from "zod";
import { type Contract, reply } from "../contract.ts";

/**
 * The keys that `kpis` and the alerts share. They mix rates with counts and a cost, so a value
 * can't be shown without looking at its key: 0.25 is a quarter for `dedup_rate`, but an amount for
 * `avg_cost_per_satisfactory`.
 */
export type Kpi =
  | "escalation_rate"
  | "escalation_success_rate"
  | "crowd_override_rate"
  | "avg_cost_per_satisfactory"
  | "retrieval_precision3"
  | "context_utilization"
  | "dedup_rate"
  | "total_events"
  | "model_rank_sample_count";

export interface KpiAlert {
  kpi: Kpi;
  level: "critical" | "warning";
  value: number;
  threshold: number;
}

export interface KpiSnapshot {
  computed_at: string;
  /** What was not measured is missing. */
  kpis: Partial<Record<Kpi, number>>;
  alerts: KpiAlert[];
}

export interface AlphaCohortReport {
  as_of: string;
  cohort: { active: number; total_ever: number; withdrawal_count: number };
  engagement: { dac: number; wac: number; median_events_per_day: number };
  contribution_distribution: { p50: number; p90: number; p99: number };
  funnel: { recent_signups: number; withdrawn: number };
  retention_by_month: { month: string; active_contributors: number }[];
}

/**
 * One row stands for one account, while the alpha report holds totals and percentiles alone. That
 * is why reading these rows goes into the audit log under a name.
 */
export interface BetaCohortRow {
  user_hash: string;
  active_days_per_week: number;
  project_count: number;
  import_count: number;
  model_switch_count: number;
  last_seen: string;
}

/**
 * `window` arrives as text: "30" becomes 30, a missing one 7, and "366" or "1.5" is refused. An
 * empty `window=` is coerced to 0 and so means all time.
 */
export const metricsApi = {
  /** `window` is days; 0 for all time. */
  "GET /v1/admin/metrics": {
    access: "admin",
    audit: false,
    query: z.object({ window: z.coerce.number<number>().int().min(0).max(365).default(7) }),
    reply: reply<KpiSnapshot>(),
  },
  "GET /v1/admin/metrics/alpha-metrics": { access: "admin", audit: false, reply: reply<AlphaCohortReport>() },
  /** The accounts that asked a model in the last four weeks. */
  "GET /v1/admin/analytics/beta-cohort": {
    access: "admin",
    audit: "beta_cohort.read",
    reply: reply<{ rows: BetaCohortRow[] }>(),
  },
} satisfies Contract;
