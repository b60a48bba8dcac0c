/** The operators' business reports. Nothing is sold here: sign-ups are counted, and all else is truly zero. */
import { operatorApi } from "#common/api/admin/operator.ts";
import { readPeriodStart } from "#common/periods.ts";
import { defineRoutes } from "../../../routes.ts";

export default defineRoutes(operatorApi, ({ db, now }) => {
  const selectSignups = db
    .prepare<[number], number>("SELECT count(*) FROM accounts WHERE created_at >= ?")
    .pluck();
  const countSignups = () => selectSignups.get(readPeriodStart(30, now())) ?? 0;
  return {
    "GET /v1/admin/reports/mrr": () => ({
      mrr_usd: 0,
      mrr_delta_usd: 0,
      paying_subscribers: 0,
      free_signups: countSignups(),
    }),
    "GET /v1/admin/reports/churn": () => ({ churn_rate: 0, days: [] }),
    "GET /v1/admin/reports/revenue": () => ({ days: [] }),
    "GET /v1/admin/reports/conversion": () => ({
      signups: countSignups(),
      trial_activations: 0,
      signup_to_trial_rate: 0,
      trial_to_paid_30d: 0,
      trial_to_paid_rate: 0,
    }),
    "GET /v1/admin/reports/plans": () => ({ breakdown: [] }),
    "GET /v1/admin/reports/cancellation-reasons": () => ({ reasons: [] }),
  };
});
