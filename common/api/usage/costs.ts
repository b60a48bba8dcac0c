/** Costs and savings. With the header `X-Workspace-Id`, the first four endpoints answer for that team. */
import { z } from "zod";
import type { ReuseKind } from "../../usage.ts";
import { type Contract, rawReply, reply } from "../contract.ts";
import { spendRange } from "./periods.ts";

const dimension = z.enum(["vendor", "model", "persona", "task_class", "workspace_member"]);
export type Dimension = z.output<typeof dimension>;

export interface SpendFigures {
  tokens: number;
  tokens_saved: number;
  cost_usd: number;
  cost_saved_usd: number;
  calls: number;
  /** Those to models without a known price, whose costs are estimates. */
  unpriced_calls: number;
}
export type BreakdownRow = SpendFigures & { dimension: string };

export interface Breakdown {
  /** The dearest first. */
  rows: BreakdownRow[];
  totals: SpendFigures;
}

/** Holds the metric's sum under the metric's name, and its share under every value of every dimension. */
export type SpendBucket = { date: string; [name: string]: string | number };

export interface Forecast {
  projected_cost_usd: number;
  projected_tokens: number;
  /** From 0 to 1. */
  confidence: number;
}

/** Of the current cycle. */
export interface FinopsState {
  tokens_used: number;
  tokens_saved: number;
  tokens_quota: number | null;
  cost_usd: number;
  cost_saved_usd: number;
  /** As in `SpendFigures`. */
  unpriced_calls: number;
}

export interface SavedTokens {
  total_tokens_saved: number;
  total_cost_saved: number;
  event_count: number;
}
/** The tokens of the kind "vendor_cache" were sent, and cost less. */
export type TokenSavingsRow = SavedTokens & { vendor: string; reuse_kind: ReuseKind };
/** Without a name where the context is gone or has none that the service can read. */
export type ContextSavingsRow = SavedTokens & { context_id: string; name: string | null };

const grouping = z.enum(["project_id", "task_id", "conversation_id"]);
export type ContextGrouping = z.output<typeof grouping>;

/** Of a file, which is a link and carries no header. */
const workspace = z.string().max(128).optional();

export const costsApi = {
  "GET /v1/finops/breakdown": {
    access: "account",
    query: z.object({ dimension: dimension.default("vendor"), range: spendRange }),
    reply: reply<Breakdown>(),
  },
  "GET /v1/finops/timeseries": {
    access: "account",
    query: z.object({
      metric: z.enum(["cost_usd", "tokens"]).default("cost_usd"),
      granularity: z.enum(["day", "week"]).default("day"),
      range: spendRange,
    }),
    reply: reply<{ buckets: SpendBucket[] }>(),
  },
  "GET /v1/finops/forecast": { access: "account", reply: reply<Forecast>() },
  "GET /v1/finops/state": { access: "account", reply: reply<FinopsState>() },

  /** Both cover the last 30 days. */
  "GET /v1/finops/token-savings": { access: "account", reply: reply<TokenSavingsRow[]>() },
  "GET /v1/finops/token-savings/by-context": {
    access: "account",
    query: z.object({ group_by: grouping.default("project_id") }),
    reply: reply<ContextSavingsRow[]>(),
  },

  "GET /v1/finops/export.csv": {
    access: "account",
    query: z.object({
      type: z.enum(["spend-detail", "spend-summary", "budget-alerts"]),
      range: spendRange,
      workspace,
    }),
    reply: rawReply,
  },
  "GET /v1/finops/export.pdf": {
    access: "account",
    query: z.object({ range: spendRange, workspace }),
    reply: rawReply,
  },
} satisfies Contract;
