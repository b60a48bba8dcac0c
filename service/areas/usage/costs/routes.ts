/** Costs and savings of an account or of one of its teams, and their exports. */
import type { Context } from "hono";
import { type BreakdownRow, costsApi, type SavedTokens } from "#common/api/usage/costs.ts";
import { roundAmounts, roundUsd } from "#common/figures.ts";
import { dayKey, readPeriod, readPeriodStart } from "#common/periods.ts";
import { REUSE_KINDS, SHOWN } from "#common/usage.ts";
import { vendorLabel } from "#common/vendors.ts";
import { isoDate } from "#node/commands.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import { forbidden } from "../../../errors.ts";
import { CSV, fileReply, toCsv } from "../../../files.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccessLog } from "../../../services/accessLog.ts";
import { createBudgetAlerts } from "../../../services/budgets/budgetAlerts.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { type CallScope, createCallReports } from "../../../services/ledger/callReports.ts";
import { createContextNames } from "../../../services/ledger/contextNames.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { forecastMonth } from "../forecast.ts";
import { createSpend, SPEND_FIGURES, type Viewer } from "./spend.ts";

/**
 * Leads from the name in the query to the ledger's column. Only task_id differs, which the ledger
 * keeps as work_item_id.
 */
const CONTEXT_KEYS = {
  project_id: "project_id",
  task_id: "work_item_id",
  conversation_id: "conversation_id",
} as const;
const SAVINGS = ["reused_tokens", "cost_saved_usd", "calls"] as const;
/**
 * These keys and the figures below serve both as the grouping and as the header of the detailed
 * export, so their order is the order of its columns.
 */
const DETAIL_KEYS = ["day", "vendor", "model", "purpose", "task_class", "key_source"] as const;
const DETAIL_FIGURES = [
  "calls",
  "tokens_in",
  "tokens_out",
  "cost_usd",
  "tokens_saved",
  "cost_saved_usd",
] as const;

type Period = ReturnType<typeof readPeriod>;

/**
 * The money is rounded only here, after the ledger has added it up, so that rounding errors do not
 * pile up.
 */
const toSavedTokens = (row: Record<(typeof SAVINGS)[number], number>): SavedTokens => ({
  total_tokens_saved: row.reused_tokens,
  total_cost_saved: roundUsd(row.cost_saved_usd),
  event_count: row.calls,
});

/**
 * Only the PDF shows names; the breakdown route sends the vendor's id as it is.
 */
const withVendorLabel = (row: BreakdownRow): BreakdownRow => ({
  ...row,
  dimension: vendorLabel(row.dimension),
});

/**
 * The exports take the workspace from their query instead of this header.
 */
const workspaceOf = (c: Context) => c.req.header("x-workspace-id");

export default defineRoutes(costsApi, ({ now, use }) => {
  const [reports, spend, { members }] = [use(createCallReports), use(createSpend), use(createAccountPeople)];
  const [budgets, alerts, accessLog] = [use(createBudgets), use(createBudgetAlerts), use(createAccessLog)];
  const [contextNames, heavyWork] = [use(createContextNames), use(createHeavyWork)];
  const startOf = (range: string) => readPeriodStart(range, now());
  const periodOf = (range: string) => readPeriod(range, now());

  /** The account's own calls, or those of the workspace that the request names, if the account is one of its members. */
  function admitOwner(accountId: string, teamId: string | undefined): { owner: CallScope; viewer: Viewer } {
    // Without a workspace the account looks at its own calls, where nothing has to be hidden from
    // it.
    if (!teamId) return { owner: { accountId }, viewer: { accountId, seesMembers: true } };
    const { id, role } = members.admit(accountId, teamId, "read", "workspace");
    // Guests may read in a workspace and so pass the line above; its costs need this check of
    // their own.
    if (role === "guest") throw forbidden("What a workspace spends is for its members.");
    const seesMembers = RIGHT_OF_ROLE[role] === "manage";
    // Only a look that can show single members' figures is logged. Every route that calls
    // admitOwner for a workspace therefore leaves its entry here.
    if (seesMembers) accessLog.addLook(accountId, "workspace_costs.read");
    return { owner: { teamId: id }, viewer: { accountId, seesMembers } };
  }

  // Covers the account's own calls of 30 days, whatever workspace the request names. The route by
  // kind replaces the value of "only" with its own.
  const savingsOf = (accountId: string) => ({ accountId, since: startOf("30d"), only: "saving" }) as const;

  // All writers can be called with the same three arguments, so the export picks one by its type
  // without knowing which of them it needs.
  const csvWriters = {
    "spend-detail": (owner: CallScope, period: Period) =>
      toCsv(
        [...DETAIL_KEYS, ...DETAIL_FIGURES],
        reports
          .group({ ...owner, ...period }, DETAIL_KEYS, DETAIL_FIGURES)
          .map((row) => ({ ...row, day: dayKey(row.day) })),
      ),
    "spend-summary": (owner: CallScope, period: Period) =>
      toCsv(
        ["vendor", ...SPEND_FIGURES],
        reports.group({ ...owner, ...period }, ["vendor"], SPEND_FIGURES, { top: "cost_usd" }),
      ),
    /** Of the account, also where a workspace is named: it has no alerts of its own. */
    "budget-alerts": (_: CallScope, period: Period, accountId: string) =>
      toCsv(
        ["at", "level", "budget", "metric", "used", "quota"],
        alerts
          .list(accountId, period.since)
          .filter(({ at }) => period.until === undefined || at < period.until)
          .map((alert) => ({ ...alert, at: isoDate(alert.at) })),
      ),
  };

  return {
    "GET /v1/finops/breakdown": ({ account, query, c }) => {
      // The owner decides which calls are counted, the viewer what may be shown of them; both have
      // to come from the same admission.
      const { owner, viewer } = admitOwner(account.id, workspaceOf(c));
      return spend.breakDown(viewer, { ...owner, ...periodOf(query.range) }, query.dimension);
    },

    "GET /v1/finops/timeseries": ({ account, query: { metric, granularity, range }, c }) => {
      const { owner, viewer } = admitOwner(account.id, workspaceOf(c));
      return {
        buckets: spend.listBuckets(viewer, { ...owner, ...periodOf(range) }, metric, granularity),
      };
    },

    "GET /v1/finops/forecast": ({ account, c }) =>
      forecastMonth(reports, admitOwner(account.id, workspaceOf(c)).owner, now()).forecast,

    "GET /v1/finops/state": ({ account, c }) => {
      const { owner } = admitOwner(account.id, workspaceOf(c));
      // Takes the tokens out to send them under another name and drops the calls, so that only
      // amounts are left to be rounded.
      const {
        tokens,
        calls: _,
        ...cycle
      } = reports.sum({ ...owner, since: startOf("cycle") }, SPEND_FIGURES);
      // The quota belongs to an account, so a workspace has none and gets null.
      const tokens_quota = owner.teamId ? null : budgets.findTokenQuota(account.id);
      return { ...roundAmounts(cycle), tokens_used: tokens, tokens_quota };
    },

    "GET /v1/finops/token-savings": ({ account }) =>
      REUSE_KINDS.flatMap((reuse_kind) => {
        const scope = { ...savingsOf(account.id), only: reuse_kind };
        // The ledger has two columns for each kind of reuse, named after it, and the rows are
        // ordered by the money saved.
        const [tokens, cost] = [`${reuse_kind}_tokens`, `${reuse_kind}_usd`] as const;
        return reports.group(scope, ["vendor"], [tokens, cost, "calls"], { top: cost }).map((row) => ({
          vendor: row.vendor,
          reuse_kind,
          total_tokens_saved: row[tokens],
          total_cost_saved: roundUsd(row[cost]),
          event_count: row.calls,
        }));
      }),

    "GET /v1/finops/token-savings/by-context": ({ account, query }) => {
      const key = CONTEXT_KEYS[query.group_by];
      // Calls without such a context form a group whose id is null. It is dropped after the limit
      // was applied, so the list can be one shorter than SHOWN.contexts.
      return reports
        .group(savingsOf(account.id), [key], SAVINGS, { top: "reused_tokens", limit: SHOWN.contexts })
        .flatMap(({ [key]: id, ...row }) =>
          id === null
            ? []
            : { context_id: id, name: contextNames.find(account.id, key, id), ...toSavedTokens(row) },
        );
    },

    "GET /v1/finops/export.csv": ({ account, query: { type, range, workspace } }) => {
      const { owner } = admitOwner(account.id, workspace);
      // The account's id is passed beside the owner because budget alerts are listed by account
      // even where a workspace was admitted.
      const csv = csvWriters[type](owner, periodOf(range), account.id);
      return fileReply(`corvane-${type}-${range}.csv`, CSV, csv);
    },

    "GET /v1/finops/export.pdf": async ({ account, query: { range, workspace } }) => {
      const { owner, viewer } = admitOwner(account.id, workspace);
      const scope = { ...owner, ...periodOf(range) };
      const vendors = spend.breakDown(viewer, scope, "vendor");
      // The end of a period is not part of it, so one millisecond is taken off: a period that ends
      // at midnight on 1 March is labelled up to the last day of February. One without an end, or
      // with an end still to come, is labelled up to today. The table by member is added only for
      // a workspace, and gets the same viewer as the others.
      const pdf = await heavyWork.run(account.id, "renderSpendPdf", {
        owner: workspace ? members.admit(account.id, workspace, "read").name : account.email,
        period: `${dayKey(scope.since)} to ${dayKey(Math.min(now(), (scope.until ?? Infinity) - 1))}`,
        tables: {
          Vendor: { ...vendors, rows: vendors.rows.map(withVendorLabel) },
          Model: spend.breakDown(viewer, scope, "model"),
          ...(workspace && { Member: spend.breakDown(viewer, scope, "workspace_member") }),
        },
      });
      return fileReply(`corvane-spend-${range}.pdf`, "application/pdf", new Uint8Array(pdf));
    },
  };
});
