/** An account's usage in figures. All of them are read from the ledger. */
import { analyticsApi } from "#common/api/usage/analytics.ts";
import { roundTo, roundUsd } from "#common/figures.ts";
import { readPeriodStart, startOfMonth } from "#common/periods.ts";
import { defineRoutes } from "../../../routes.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createRecords } from "../../../services/records.ts";
import { createToolCounts } from "../../../services/toolCounts.ts";
import { listMonthCosts } from "../months.ts";
import { createPanels } from "./panels.ts";
import { createSummary } from "./summary.ts";

/**
 * The handlers mostly turn query values into arguments, and the figures are worked out in the
 * panels and the summary.
 */
export default defineRoutes(analyticsApi, ({ now, use }) => {
  const [reports, records, toolCounts] = [use(createCallReports), use(createRecords), use(createToolCounts)];
  // createSummary yields a single function, createPanels an object with one method per panel.
  const [summarize, panels] = [use(createSummary), use(createPanels)];
  // `since` wins over `from` for the summary. The incognito header is checked before anything is
  // read, so that reply carries no figures. parseInt keeps the leading digits of the period, so a
  // text like "30d" would give 30. For privacy, "all" becomes 0, the earliest start.
  return {
    "GET /v1/analytics/summary": ({ account, query }) =>
      summarize(account.id, readPeriodStart(query.since ?? query.from, now())),
    "GET /v1/me/analytics": ({ account, query, c }) =>
      c.req.header("x-dw-privacy-mode") === "incognito"
        ? { incognito: true }
        : panels.personal(account.id, Number.parseInt(query.period, 10)),
    "GET /v1/analytics/spend-breakdown": ({ account }) => ({
      months: listMonthCosts(reports, account.id, now()),
    }),
    "GET /v1/analytics/finops": ({ account, query }) => panels.finops(account.id, query.days),
    "GET /v1/analytics/privacy-stats": ({ account, query: { since } }) =>
      panels.privacy(account.id, since === "all" ? 0 : readPeriodStart(since, now())),
    "GET /v1/analytics/quality": ({ account, query }) => panels.quality(account.id, query.days),
    "GET /v1/analytics/latency": ({ account, query }) => panels.latency(account.id, query.days),
    "GET /v1/analytics/learning-state": ({ account }) => ({ task_classes: panels.learning(account.id) }),

    "GET /v1/metering/usage": ({ account }) => {
      // Counts from the first of the current month, whatever period the other pages show.
      const scope = { accountId: account.id, since: startOfMonth(now()) };
      const month = reports.sum(scope, ["cost_usd", "turns", "avg_latency_ms", "avg_rating"]);
      // Unlike in the personal panel, an average rating of 0 stays 0 here and doesn't become null.
      return {
        cost_usd: roundUsd(month.cost_usd),
        message_count: month.turns,
        avg_latency_ms: Math.round(month.avg_latency_ms),
        avg_quality: roundTo(month.avg_rating, 1),
      };
    },

    "GET /v1/me/migration-status": ({ account }) => ({
      byok_complete: records.list(account.id, "vendor-key").length > 0,
      import_complete: toolCounts.countImported(account.id) > 0,
      memory_complete: records.list(account.id, "vendor-memory").length > 0,
    }),
  };
});
