/** The business reports, for operators. Rates are fractions, amounts US dollars. */
import { type Contract, reply } from "../contract.ts";

/**
 * Each key is the name that `report` takes as its type argument, and its value is the shape of
 * that reply.
 */
export interface OperatorReports {
  mrr: { mrr_usd: number; mrr_delta_usd: number; paying_subscribers: number; free_signups: number };
  churn: { churn_rate: number; days: { date: string; voluntary: number; involuntary: number }[] };
  revenue: { days: { date: string; gross_usd: number; refunds_usd: number; net_usd: number }[] };
  conversion: {
    signups: number;
    trial_activations: number;
    signup_to_trial_rate: number;
    trial_to_paid_30d: number;
    trial_to_paid_rate: number;
  };
  plans: { breakdown: { plan: string; mrr_usd: number }[] };
  "cancellation-reasons": { reasons: { reason: string; count: number; saved_pct: number }[] };
}

/**
 * The name exists for the compiler alone, so at run time the entries are alike. `as const` keeps
 * `access` the literal "operator"; widened to string, it would not satisfy `Contract`.
 */
const report = <Name extends keyof OperatorReports>() =>
  ({ access: "operator", audit: false, reply: reply<OperatorReports[Name]>() }) as const;

/**
 * Nothing compares a path with its type argument, so keep the two in step by hand.
 */
export const operatorApi = {
  "GET /v1/admin/reports/mrr": report<"mrr">(),
  "GET /v1/admin/reports/churn": report<"churn">(),
  "GET /v1/admin/reports/revenue": report<"revenue">(),
  "GET /v1/admin/reports/conversion": report<"conversion">(),
  "GET /v1/admin/reports/plans": report<"plans">(),
  "GET /v1/admin/reports/cancellation-reasons": report<"cancellation-reasons">(),
} satisfies Contract;
