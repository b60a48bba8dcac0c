/** An account's single calls, to models and to tools. Incognito calls stand in none of these lists. */
import { z } from "zod";
import { type Contract, rawReply, reply } from "../contract.ts";
import { pageLimit } from "../schemas.ts";
import type { MonthCost } from "./analytics.ts";
import { instant } from "./periods.ts";

export interface ActivityRow {
  id: string;
  at: string;
  /** "vendor:model" */
  model: string;
  task_class: string | null;
  /** The project's title, "desktop" for a call that a desktop reported, or "personal". */
  context: string;
  /** What asked with an API key, as its key is labelled. */
  program?: string;
  /** The answer was refused, stopped, or broke off. */
  is_unfinished?: true;
  cost: number;
  is_price_unknown: boolean;
  latency_ms: number;
  redactionCount: number;
  /** Only where the service may keep text, and as the vendor saw it. */
  prompt_preview?: string;
  trace_text?: string;
  /** Both are about the call's whole turn. */
  attribution: { model: string; role: string }[];
  summary: { model_calls: number; escalations: number; total_cost_usd: number; total_ms: number };
}

/** A page of the activity log. */
export interface ActivityPage {
  rows: ActivityRow[];
  /** Asks for the page after this one. */
  next?: string | undefined;
  /** What the filters find in the whole period, on its first page. */
  found?: { calls: number; cost_usd: number };
  /** What the period's calls can be filtered by, whatever the filters are. On the first page, too. */
  choices?: { vendors: string[]; contexts: { id: string; label: string }[] };
}

/** An access to the account's data. */
export interface AccessEvent {
  at: string;
  action: "sign-in" | "wrong-passwords" | "export" | "deletion" | "program";
  /** What used an API key, as its key is labelled. */
  program?: string;
}

export interface ToolActivitySummary {
  total_conversations: number;
  by_tool: Record<string, number>;
  monthly: MonthCost[];
}

export interface StageNote {
  label: string;
  skipped: boolean;
  detail: string;
  duration_ms: number | null;
}

export interface RecentTrace {
  session_id: string;
  /** The conversation's title, where the service can read it. */
  name: string | null;
  created_at: string;
  vendor: string;
  model: string;
  cost_usd: number;
  latency_ms: number;
  tokens_in: number;
  tokens_out: number;
  /** The part of `tokens_in` that the vendor read from its own cache. */
  tokens_from_cache: number;
  stages: StageNote[];
}

export interface SessionCosts {
  events: {
    call_index: number;
    model: string;
    description: string;
    type: string;
    vendor: string;
    tokens_from_cache: number;
    cost_usd: number;
  }[];
  totals: { cost_usd: number; tokens_from_cache: number; by_model: Record<string, number> };
}

export interface LoggedEvent {
  occurred_at: string;
  vendor: string;
  status: string;
}
export type ToolAuditEvent = LoggedEvent & { tool_name: string; program?: string | undefined };
export type TraceEvent = LoggedEvent & { action: string; excerpt?: string };

const byVendor = (limit: number) =>
  z.object({ limit: pageLimit(limit, limit), vendor: z.string().max(64).optional() });

/** Several values in one parameter, parted by commas. */
const anyOf = z
  .string()
  .max(2_000)
  .transform((text) => text.split(","));

const activityFilters = {
  vendors: anyOf.optional(),
  task_classes: anyOf.optional(),
  /** Included. */
  cost_from: z.coerce.number<number>().optional(),
  /** Not included. */
  cost_below: z.coerce.number<number>().optional(),
  /** "personal", "desktop" or a project's id. */
  context: z.string().max(64).optional(),
  redacted: z.literal("true").optional(),
};

export const activityApi = {
  /** With `limit` the newest calls, page by page; without it the conversations of each tool. */
  "GET /v1/analytics/activity": {
    access: "account",
    query: z.object({
      limit: z.coerce.number<number>().int().min(1).max(200).optional(),
      since: instant.optional(),
      after: z
        .string()
        .regex(/^\d+-\d+$/)
        .optional(),
      ...activityFilters,
    }),
    reply: reply<ActivityPage | ToolActivitySummary>(),
  },
  "GET /v1/analytics/traces": {
    access: "account",
    query: z.object({ limit: pageLimit(10, 50) }),
    reply: reply<RecentTrace[]>(),
  },
  /** A session is a conversation. */
  "GET /v1/metering/sessions/:id/events": { access: "account", reply: reply<SessionCosts>() },
  "GET /metering/sessions/:id/events.csv": { access: "account", reply: rawReply },
  "GET /v1/tool-audit/events": { access: "account", query: byVendor(100), reply: reply<ToolAuditEvent[]>() },
  "GET /v1/tool-audit/export": { access: "account", reply: rawReply },
  /** The newest first. */
  "GET /v1/account/access-log": { access: "account", reply: reply<{ events: AccessEvent[] }>() },
  "GET /v1/trace": { access: "account", query: byVendor(200), reply: reply<TraceEvent[]>() },
} satisfies Contract;
