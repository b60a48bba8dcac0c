/** Indicators over all accounts, for administrators. */
import { metricsApi } from "#common/api/admin/metrics.ts";
import { readPeriodStart } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { defineRoutes } from "../../../routes.ts";
import { createBetaCohort } from "./betaCohort.ts";
import { createKpis } from "./kpis.ts";

export default defineRoutes(metricsApi, ({ now, use }) => {
  const [readKpis, listBetaCohort] = [use(createKpis), use(createBetaCohort)];
  return {
    "GET /v1/admin/metrics": ({ query }) => readKpis(readPeriodStart(query.window, now())),
    "GET /v1/admin/analytics/beta-cohort": () => ({ rows: listBetaCohort() }),

    // There is no contributor programme, so its cohort is empty.
    "GET /v1/admin/metrics/alpha-metrics": () => ({
      as_of: isoDate(now()),
      cohort: { active: 0, total_ever: 0, withdrawal_count: 0 },
      engagement: { dac: 0, wac: 0, median_events_per_day: 0 },
      contribution_distribution: { p50: 0, p90: 0, p99: 0 },
      funnel: { recent_signups: 0, withdrawn: 0 },
      retention_by_month: [],
    }),
  };
});
