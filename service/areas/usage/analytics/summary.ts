/** The one record behind the dashboard, the savings panel, the reports page and the chat's banner. */
import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import { groupBy, percentOf, roundUsd, sumBy } from "#common/figures.ts";
import { DAY_MS, dayKey, listSteps, startOfDay, startOfMonth } from "#common/periods.ts";
import { SAVINGS_MIN_SESSIONS } from "#common/usage.ts";
import type { ServiceContext } from "../../../context.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { listMonths } from "../months.ts";

/** The dashboard's vendor filter looks only at these. */
const TOP_CONVERSATIONS = 50;
/** A chart can't show more, and a mistyped year must not list centuries. */
const MAX_DAYS = 3_660;
/**
 * The columns that the main query fetches and that `sum` accepts. Adding a measure here makes it
 * available to both, with its type.
 */
const MEASURES = ["calls", "tokens_in", "tokens_out", "cost_usd", "baseline_cost_usd", "redactions"] as const;

/**
 * Prepares the statement once and returns a single function, which the routes call with an account
 * and a start.
 */
export function createSummary({ db, now, use }: ServiceContext) {
  const [reports, conversations] = [use(createCallReports), use(createConversations)];
  // Finds the dearest single call of a conversation, to name its vendor, model and task. INDEXED
  // BY makes SQLite refuse the statement if it can't use that index, so renaming or dropping the
  // index breaks this at once and doesn't quietly slow it down.
  const selectDearestCall = db.prepare<
    [string, string, number],
    { vendor: string; model: string; task_class: string | null }
  >(
    `SELECT vendor, model, task_class FROM calls INDEXED BY calls_by_conversation
     WHERE account_id = ? AND conversation_id = ? AND at >= ? ORDER BY cost_usd DESC LIMIT 1`,
  );

  // Ranks conversations by what they cost within the period, then looks up the details of each
  // one.
  function listDearestConversations(accountId: string, since: number): AnalyticsSummary["top_expensive"] {
    const scope = { accountId, since, only: "inConversation" } as const;
    return reports
      .group(scope, ["conversation_id"], ["cost_usd"], { top: "cost_usd", limit: TOP_CONVERSATIONS })
      .flatMap(({ conversation_id, cost_usd }) => {
        const id = String(conversation_id);
        // Uses the same start as the ranking, so the model shown comes from the period and not
        // from an older, dearer call.
        const call = selectDearestCall.get(accountId, id, since);
        const stored = conversations.find(accountId, id);
        // The ledger can know a conversation that isn't stored, in which case the title is null.
        const [title, state] = [stored?.title ?? null, conversations.stateOf(accountId, id)];
        // `model` comes after the spread so that "vendor:model" replaces the bare name. A
        // conversation without a matching call yields an empty list, which flatMap drops.
        return call
          ? { ...call, id, title, state, model: `${call.vendor}:${call.model}`, cost: roundUsd(cost_usd) }
          : [];
      });
  }

  // Takes no start: these figures cover the current month and the sparkline, and don't move with
  // the period chosen for the rest.
  function summarizeMonths(accountId: string) {
    const month = reports.sum({ accountId, since: startOfMonth(now()) }, [
      "sessions",
      "cost_usd",
      "baseline_cost_usd",
      "tokens_saved",
      "cost_saved_usd",
    ]);
    // Reaches back to the first day of the month before last: in May that is 1 March, which gives
    // the sparkline three months.
    const days = reports.group(
      { accountId, since: startOfMonth(now(), -2) },
      ["day"],
      ["cost_usd", "baseline_cost_usd"],
    );
    // Savings don't go below 0: a baseline of $5 against an actual $7 shows 0. The sparkline adds
    // up raw costs and rounds once per month.
    return {
      has_enough_data: month.sessions >= SAVINGS_MIN_SESSIONS,
      total_messages: month.sessions,
      savings_usd: roundUsd(Math.max(0, month.baseline_cost_usd - month.cost_usd)),
      actual_cost_usd: roundUsd(month.cost_usd),
      baseline_cost_usd: roundUsd(month.baseline_cost_usd),
      sparkline: listMonths(days, now()).map(({ month_key, rows }) => ({
        month_key,
        actual_cost_usd: roundUsd(sumBy(rows, (row) => row.cost_usd)),
        baseline_cost_usd: roundUsd(sumBy(rows, (row) => row.baseline_cost_usd)),
      })),
      tokens_saved: month.tokens_saved,
      cost_saved_usd: roundUsd(month.cost_saved_usd),
    };
  }

  // One query by day and vendor feeds the totals, the vendor list and both daily series, so these
  // agree with each other.
  return (accountId: string, since: number): AnalyticsSummary => {
    const groups = reports.group({ accountId, since }, ["day", "vendor"], MEASURES);
    // Sums first and rounds the cost last. An empty list gives zeros, which the daily series rely
    // on for days without calls.
    const add = (rows: typeof groups) => {
      const sum = (measure: (typeof MEASURES)[number]) => sumBy(rows, (row) => row[measure]);
      const [tokens_in, tokens_out] = [sum("tokens_in"), sum("tokens_out")];
      return { calls: sum("calls"), tokens_in, tokens_out, cost_usd: roundUsd(sum("cost_usd")) };
    };
    const totals = add(groups);
    const baseline = sumBy(groups, (row) => row.baseline_cost_usd);
    // A baseline of $10 and costs of $7.50 give $2.50 saved, or 25 percent.
    const saved = Math.max(0, baseline - totals.cost_usd);

    // Days without calls are drawn as 0, but an account without any has no curve.
    const byDay = groupBy(groups, ({ day }) => day);
    // A start of 0 means all time, so the chart begins at the first row's day, which relies on the
    // rows coming in order of day. The second value keeps it from reaching back more than
    // MAX_DAYS.
    const first = Math.max(startOfDay(since || (groups[0]?.day ?? 0)), startOfDay(now()) - MAX_DAYS * DAY_MS);
    const days = groups.length > 0 ? listSteps(first, now()) : [];

    // Sessions are asked for over the whole range and not added up from the rows, since one
    // session can appear under several days or vendors.
    return {
      totals: {
        ...totals,
        ...reports.sum({ accountId, since }, ["sessions"]),
        tokens: totals.tokens_in + totals.tokens_out,
        saved_usd: roundUsd(saved),
        saved_percent: percentOf(saved, baseline),
        redactions: sumBy(groups, (row) => row.redactions),
      },
      by_vendor: [...groupBy(groups, ({ vendor }) => vendor)]
        .map(([vendor, rows]) => {
          const { calls, tokens_in, tokens_out, cost_usd } = add(rows);
          return { vendor, cost: cost_usd, calls, tokens: tokens_in + tokens_out };
        })
        .sort((a, b) => b.cost - a.cost),
      by_task_class: reports
        .group({ accountId, since }, ["task_class"], ["cost_usd", "calls"], { top: "cost_usd" })
        .map(({ task_class, cost_usd, calls }) => ({ task_class, cost: roundUsd(cost_usd), count: calls })),
      daily: days.map((day) => ({ date: dayKey(day), ...add(byDay.get(day) ?? []) })),
      daily_cost: days.map((day) => {
        const rows = byDay.get(day) ?? [];
        // Each vendor has one row per day, so no key overwrites another. The day's cost is rounded
        // from the raw sum and can differ slightly from the sum of the rounded vendors.
        const vendors = Object.fromEntries(rows.map(({ vendor, cost_usd }) => [vendor, roundUsd(cost_usd)]));
        return { day: dayKey(day), cost: add(rows).cost_usd, vendors };
      }),
      top_expensive: listDearestConversations(accountId, since),
      ...summarizeMonths(accountId),
    };
  };
}
