/** The requests of the usage pages. */
import type { metricsApi } from "#common/api/admin/metrics.ts";
import type { BudgetRuleFields, budgetRulesApi, SpendLimits, spendLimitsApi } from "#common/api/budgets.ts";
import type { InputOf } from "#common/api/contract.ts";
import type { vendorMemoryApi } from "#common/api/memory.ts";
import type { notificationsApi } from "#common/api/notifications.ts";
import type { learningApi } from "#common/api/settings/learning.ts";
import type {
  ActivityPage,
  activityApi,
  ToolActivitySummary,
  ToolAuditEvent,
} from "#common/api/usage/activity.ts";
import type { analyticsApi } from "#common/api/usage/analytics.ts";
import type { communityApi, LeaderboardEntry } from "#common/api/usage/community.ts";
import type {
  Breakdown,
  ContextGrouping,
  ContextSavingsRow,
  costsApi,
  Dimension,
  FinopsState,
  Forecast,
  SavedTokens,
  SpendBucket,
  TokenSavingsRow,
} from "#common/api/usage/costs.ts";
import type { DayWindow, ReportPeriod, SpendRange } from "#common/api/usage/periods.ts";
import type { reportsApi } from "#common/api/usage/reports.ts";
import type { workspacesApi } from "#common/api/workspaces.ts";
import { asRecord } from "#common/normalise.ts";
import { SHOWN } from "#common/usage.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { apiClient } from "../../lib/api/client.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { directJson, directRequest } from "../../lib/api/directRequest.ts";

/**
 * Typed by the contracts joined here, so the route string alone decides which params, query and
 * body a call accepts and what it returns. A route of another contract has to be added to this
 * intersection before it can be used below. Where only the address is needed, for a link or a
 * direct request, call.path builds it from the same route string.
 */
const call = clientFor<
  typeof learningApi &
    typeof workspacesApi &
    typeof analyticsApi &
    typeof activityApi &
    typeof costsApi &
    typeof reportsApi &
    typeof communityApi &
    typeof budgetRulesApi &
    typeof spendLimitsApi &
    typeof metricsApi &
    typeof notificationsApi &
    typeof vendorMemoryApi
>();

/** Rows may come with upper-case field names, which win over lower-case ones. */
function readRows<Row>(reply: unknown): Row[] {
  // The first of the three that is an array wins: the reply itself, then its rows, then its data.
  // When none is an array the result is an empty list, so an unexpected reply looks like one
  // without rows and raises no error.
  const list = [reply, asRecord(reply).rows, asRecord(reply).data].find(Array.isArray) ?? [];
  return list.map((row) => {
    // A name counts as upper-case when upper-casing leaves it unchanged. The row { VENDOR: "a",
    // vendor: "b" } therefore ends with vendor "a", because the lowered copies are spread after
    // the row, and VENDOR itself stays beside it.
    const upperCase = Object.entries(asRecord(row)).filter(([name]) => name === name.toUpperCase());
    return { ...row, ...Object.fromEntries(upperCase.map(([name, value]) => [name.toLowerCase(), value])) };
  });
}

// Analytics

export const loadSummary = (query: { since?: string | undefined; from?: DayWindow } = {}) =>
  call("GET /v1/analytics/summary", { query });
/**
 * The period is a required argument here, unlike the window of loadSummary, whose whole query may
 * be left out.
 */
export const loadPersonalAnalytics = (period: DayWindow) =>
  call("GET /v1/me/analytics", { query: { period } });
/**
 * Takes the months out of the reply, so callers get the bare list. The learning state, beta
 * cohort, access log and notifications are unwrapped in the same way.
 */
export const loadMonthlySpend = async () => (await call("GET /v1/analytics/spend-breakdown")).months;
export const loadFinopsSummary = (days: number) => call("GET /v1/analytics/finops", { query: { days } });
/** Of this month, unless another period is named. */
export const loadPrivacyStats = (query: { since?: string | undefined } = {}) =>
  call("GET /v1/analytics/privacy-stats", { query });
export const loadQuality = (days: number) => call("GET /v1/analytics/quality", { query: { days } });
export const loadLatency = (days: number) => call("GET /v1/analytics/latency", { query: { days } });
export const loadLearningState = async () => (await call("GET /v1/analytics/learning-state")).task_classes;
/**
 * The class goes into the path as a parameter, so this resets one task class and leaves the choice
 * of it to the caller.
 */
export const resetLearning = (taskClass: string) =>
  call("DELETE /v1/telemetry/bandit-state/:taskClass", { params: { taskClass } });
export const loadBetaCohort = async () => (await call("GET /v1/admin/analytics/beta-cohort")).rows;
export const loadMeteringUsage = () => call("GET /v1/metering/usage");
export const loadMigrationStatus = () => call("GET /v1/me/migration-status");
export const loadVendorMemoryStatus = () => call("GET /v1/vendor-memory/status");

// Single calls

type ActivityQuery = Omit<InputOf<(typeof activityApi)["GET /v1/analytics/activity"], "query">, "limit">;
/**
 * The page size is fixed at 200, and ActivityQuery leaves out limit so that callers can't pass
 * their own. The same route also serves loadToolActivity, which sends no query and expects a
 * summary, so each of the two casts the reply to the shape it asked for.
 */
export const loadActivityPage = (query: ActivityQuery) =>
  call("GET /v1/analytics/activity", {
    query: { ...query, limit: 200 },
  }) as Promise<ActivityPage>;
export const loadAccessLog = async () => (await call("GET /v1/account/access-log")).events;
export const loadToolActivity = () => call("GET /v1/analytics/activity") as Promise<ToolActivitySummary>;
export const loadRecentTraces = () => call("GET /v1/analytics/traces", { query: { limit: 10 } });
export const loadSessionCosts = (id: string) =>
  call("GET /v1/metering/sessions/:id/events", { params: { id } });
/**
 * Only builds an address and sends nothing. The API base is put in front because the result is
 * used as a complete URL, not passed to the client.
 */
export const sessionCsvUrl = (id: string) =>
  resolveApiBase() + call.path("GET /metering/sessions/:id/events.csv", { params: { id } });

/**
 * An empty vendor means all vendors: it is turned into undefined instead of being passed on as an
 * empty filter. At most 100 events are asked for, and readRows evens out the field names before
 * anyone reads them.
 */
export const loadToolAudit = async (vendor: string) =>
  readRows<Partial<ToolAuditEvent>>(
    await directJson(
      call.path("GET /v1/tool-audit/events", { query: { limit: 100, vendor: vendor || undefined } }),
    ),
  );
/**
 * Reads the body as a blob, so the export reaches the caller as file content and is not parsed.
 */
export const fetchToolAuditFile = async () =>
  (await directRequest(call.path("GET /v1/tool-audit/export"))).blob();

/**
 * Every field is optional, since readRows only casts the rows and checks none of them. Code that
 * shows an event must cope with a missing field.
 */
export type TimelineEvent = Partial<ToolAuditEvent & { action: string; excerpt: string }>;
export const loadTraceEvents = async (vendor: string) =>
  readRows<TimelineEvent>(
    await call("GET /v1/trace", { query: { limit: SHOWN.traceEvents, vendor: vendor || undefined } }),
  );

// Costs and savings

export interface SpendChoice {
  /**
   * One choice drives all the spend loaders, but each reads only its part: the breakdown uses
   * dimension and range, the time series uses metric, granularity and range, and the forecast and
   * state use the workspace alone.
   */
  dimension: Dimension;
  range: SpendRange;
  metric: "cost_usd" | "tokens";
  granularity: "day" | "week";
  /** Null for the personal view. */
  workspaceId: string | null;
}

/**
 * Reads a path for one workspace or for the personal view. A workspace is named in a request
 * header, so that case goes through directJson with its own headers, while null or an empty id
 * takes the shared client.
 */
async function getInWorkspace<Reply>(path: string, workspaceId: string | null): Promise<Reply> {
  if (workspaceId)
    return directJson(path, {
      headers: { "Content-Type": "application/json", "x-workspace-id": workspaceId },
      // The status text can be empty, as it is over HTTP/2, so a 503 without one reads "Request
      // failed: 503".
      describeFailure: ({ status, statusText }) => statusText || `Request failed: ${status}`,
    });
  const reply = await apiClient.get<Reply>(path);
  // An undefined reply from the client is treated as a session that has ended. Throwing here keeps
  // the promise of a Reply, so callers need no check of their own.
  if (reply === undefined) throw new Error("Session expired. Please sign in again.");
  return reply;
}

export const loadBreakdown = ({ dimension, range, workspaceId }: SpendChoice) =>
  getInWorkspace<Breakdown>(
    call.path("GET /v1/finops/breakdown", { query: { dimension, range } }),
    workspaceId,
  );
export const loadTimeseries = ({ metric, granularity, range, workspaceId }: SpendChoice) =>
  getInWorkspace<{ buckets: SpendBucket[] }>(
    call.path("GET /v1/finops/timeseries", { query: { metric, granularity, range } }),
    workspaceId,
  );
export const loadForecast = ({ workspaceId }: SpendChoice) =>
  getInWorkspace<Forecast>(call.path("GET /v1/finops/forecast"), workspaceId);
export const loadFinopsState = ({ workspaceId }: SpendChoice) =>
  getInWorkspace<FinopsState>(call.path("GET /v1/finops/state"), workspaceId);
/** Those whose spending the account may see. */
export const loadWorkspaces = async () =>
  (await call("GET /v1/workspaces")).workspaces.filter(({ is_guest }) => !is_guest);

/**
 * The export links depend on these two fields only, so changing the metric or the dimension leaves
 * them as they are.
 */
type ExportChoice = Pick<SpendChoice, "range" | "workspaceId">;

/**
 * Takes the type first and the choice later, so the list below can hold ready functions that are
 * called once the range and workspace are known. The workspace travels in the query because a
 * plain link can't carry the header that getInWorkspace sends.
 */
const csvUrl =
  (type: "spend-detail" | "spend-summary" | "budget-alerts") =>
  ({ range, workspaceId }: ExportChoice) =>
    resolveApiBase() +
    call.path("GET /v1/finops/export.csv", { query: { type, range, workspace: workspaceId ?? undefined } });

/**
 * Entries without isPersonal are offered in every view. One marked with it is listed only while no
 * workspace is chosen.
 */
const FINOPS_EXPORT_LINKS = [
  { label: "CSV — Spend detail", href: csvUrl("spend-detail") },
  { label: "CSV — Spend summary", href: csvUrl("spend-summary") },
  { label: "CSV — Budget alerts", href: csvUrl("budget-alerts"), isPersonal: true },
  {
    label: "PDF Summary",
    href: ({ range, workspaceId }: ExportChoice) =>
      resolveApiBase() +
      call.path("GET /v1/finops/export.pdf", { query: { range, workspace: workspaceId ?? undefined } }),
  },
];
/** A workspace has no budget alerts of its own. */
export const listExportLinks = (choice: ExportChoice) =>
  FINOPS_EXPORT_LINKS.filter(({ isPersonal }) => !isPersonal || !choice.workspaceId).map(
    ({ label, href }) => ({ label, href: href(choice) }),
  );

/**
 * Loads savings rows and turns their three totals into numbers. Text such as "12.5" becomes 12.5,
 * and a missing or unreadable total becomes 0, so sums over the rows never meet NaN. This runs
 * after readRows, so a total sent under an upper-case name is already in its lower-case place.
 */
async function loadSavings<Row extends SavedTokens>(path: string): Promise<Row[]> {
  const reply = await directJson(path, {
    // The trim matters when the status text is empty: "502 " becomes "502".
    describeFailure: ({ status, statusText }) => `${status} ${statusText}`.trim(),
  });
  return readRows<Row>(reply).map((row) => ({
    ...row,
    total_tokens_saved: Number(row.total_tokens_saved) || 0,
    total_cost_saved: Number(row.total_cost_saved) || 0,
    event_count: Number(row.event_count) || 0,
  }));
}
/**
 * Both savings loaders differ only in path and row type. The clean-up of the totals is shared, so
 * a new total belongs in loadSavings.
 */
export const loadTokenSavings = () => loadSavings<TokenSavingsRow>(call.path("GET /v1/finops/token-savings"));
export const loadSavingsByContext = (group_by: ContextGrouping) =>
  loadSavings<ContextSavingsRow>(
    call.path("GET /v1/finops/token-savings/by-context", { query: { group_by } }),
  );

// Budgets

export const loadBudgetState = () => call("GET /v1/budget/state");
export const loadSpendLimits = () => call("GET /v1/account/spend-limits");
export type StoredSpendLimits = Awaited<ReturnType<typeof loadSpendLimits>>;
/**
 * The body holds the new limits, and base holds the values the edit started from, so one request
 * carries both sides of the change.
 */
export const saveSpendLimits = (body: SpendLimits & { base: object }) =>
  call("PUT /v1/account/spend-limits", { body: { ...body, base: { ...body.base } } });
export const loadBudgetRules = () => call("GET /v1/finops/budgets");
export const addBudgetRule = (body: BudgetRuleFields) => call("POST /v1/finops/budgets", { body });
/**
 * Sends the complete fields of the rule and not just the changed ones. The form adds the earlier
 * fields as base, and the id goes into the path.
 */
export const replaceBudgetRule = (
  id: string,
  body: InputOf<(typeof budgetRulesApi)["PUT /v1/finops/budgets/:id"], "body">,
) => call("PUT /v1/finops/budgets/:id", { params: { id }, body });
export const deleteBudgetRule = (id: string) => call("DELETE /v1/finops/budgets/:id", { params: { id } });

// Reports

export const loadNotifications = async (query: { kind?: string; limit: number }) =>
  (await call("GET /v1/notifications", { query })).notifications;
export const mailUsageReport = () => call("GET /v1/reports/usage", { query: { format: "json" } });
export const loadInsights = (from: ReportPeriod) =>
  call("GET /v1/finops/reports/finops-insights", { query: { from } });

/**
 * Asks the route of loadInsights for its CSV form. It uses directRequest because the response
 * header is needed along with the text; hash is null when the response has no such header.
 */
export async function fetchFocusFile(from: ReportPeriod) {
  const response = await directRequest(
    call.path("GET /v1/finops/reports/finops-insights", { query: { from, format: "focus-csv" } }),
  );
  return { text: await response.text(), hash: response.headers.get("x-finops-hash") };
}

export const loadEuReport = (from: ReportPeriod) =>
  call("GET /v1/reports/eu-compliance", { query: { from } });
/**
 * The same report as loadEuReport, but as an address with the CSV format, for a link instead of a
 * request made here.
 */
export const euReportUrl = (from: ReportPeriod) =>
  resolveApiBase() + call.path("GET /v1/reports/eu-compliance", { query: { from, format: "csv" } });

// Across accounts

type Leaderboard = Record<string, LeaderboardEntry[]>;
/**
 * The signal lets the caller drop the request, for example when its view goes away. The entries
 * are taken from by_task_class, else from leaderboard, and a reply with neither gives an empty
 * record, so callers can go through it without a check.
 */
export async function loadLeaderboard(signal: AbortSignal): Promise<Leaderboard> {
  const reply = await directJson<{ by_task_class?: Leaderboard; leaderboard?: Leaderboard }>(
    call.path("GET /v1/telemetry/leaderboard"),
    {
      signal,
      credentials: "same-origin",
      describeFailure: ({ status }) => `the evaluations service answered ${status}`,
    },
  );
  return reply.by_task_class ?? reply.leaderboard ?? {};
}
export const loadContributor = () => call("GET /v1/contributor/dashboard");
export const withdrawContribution = () => call("DELETE /v1/contributor");
