/** An account's usage in figures: the dashboard, the analytics page and the reports page. Money is US dollars. */
import { z } from "zod";
import { type Contract, reply } from "../contract.ts";
import { dayCount, dayWindow, instant } from "./periods.ts";

export interface MonthCost {
  month_key: string;
  cost_usd: number;
}

export interface AnalyticsSummary {
  totals: {
    calls: number;
    /** Conversations, and whatever else asked by itself: a routine's run, a comparison. */
    sessions: number;
    tokens: number;
    tokens_in: number;
    tokens_out: number;
    cost_usd: number;
    /** Against the baseline rates. */
    saved_usd: number;
    saved_percent: number;
    redactions: number;
  };
  by_vendor: { vendor: string; cost: number; calls: number; tokens: number }[];
  by_task_class: { task_class: string; cost: number; count: number }[];
  daily_cost: { day: string; cost: number; vendors: Record<string, number> }[];
  top_expensive: {
    id: string;
    model: string;
    title: string | null;
    /** One that was never saved, or is gone, still has its costs. */
    state: "saved" | "removed" | "unsaved";
    task_class: string | null;
    vendor: string;
    cost: number;
  }[];
  daily: { date: string; calls: number; cost_usd: number; tokens_in: number; tokens_out: number }[];
  /** From here on: this month, whatever the period. */
  has_enough_data: boolean;
  total_messages: number;
  savings_usd: number;
  actual_cost_usd: number;
  baseline_cost_usd: number;
  sparkline: { month_key: string; actual_cost_usd: number; baseline_cost_usd: number }[];
  tokens_saved: number;
  cost_saved_usd: number;
}

export interface PersonalAnalytics {
  incognito?: false;
  cost: { total_usd: number; by_vendor: { vendor: string; cost_usd: number }[] };
  quality: { avg_rating: number | null };
  speed: { p50_ms: number; p95_ms: number };
  /** Null without any call: who used nothing saved nothing. */
  savings_calculator: { vs_chatgpt_plus: number; vs_claude_pro: number } | null;
  top_models: { model: string; calls: number; cost_usd: number }[];
  top_tasks: { task_class: string; calls: number }[];
}

export interface FinopsSpendSummary {
  daily_breakdown: { day: string; vendor: string; cost_usd: number }[];
  /** Every day of the period, also those without calls; empty without any call. */
  days: { day: string; cost_usd: number }[];
  top_conversations: { session_id: string; name: string | null; calls: number; cost_usd: number }[];
  monthly_total_usd: number;
  forecast_usd: number;
  daily_avg_usd: number;
}

export type PrivacyEventType = "dlp" | "pii" | "injection" | "policy";
export type PrivacyCounter = "dlp_hits" | "pii_replacements" | "injection_quarantines" | "policy_blocks";

export interface PrivacyStats extends Record<PrivacyCounter, number> {
  events: { id: string; type: PrivacyEventType; safe_summary: string; timestamp: string }[];
}

export interface QualitySignals {
  /** All answers. Those that were rated are fewer, and the two thumbs are about them alone. */
  total: number;
  rated: number;
  thumbs_up_pct: number;
  thumbs_down: number;
  retry_pct: number;
  copy_pct: number;
  /** Only those with a rated answer. */
  by_vendor: { vendor: string; thumbs_up_pct: number; rated: number }[];
}

export interface LatencyStats {
  /** Missing when nothing was measured. */
  p50_ms?: number;
  p95_ms?: number;
  /** The part of the input that vendors read from their own caches, and how much less that cost. */
  cache_hit_pct: number;
  cache_saved_usd: number;
  by_vendor: { vendor: string; p50_ms: number; p95_ms: number }[];
}

export interface LearnedTaskClass {
  task_class: string;
  label: string;
  status: string;
  top_model: string;
  win_rate: number;
  total_trials: number;
}

export interface MeteringUsage {
  cost_usd: number;
  message_count: number;
  avg_latency_ms: number;
  /** From 1 to 5, or 0 without ratings. */
  avg_quality: number;
}

export interface MigrationStatus {
  byok_complete: boolean;
  import_complete: boolean;
  memory_complete: boolean;
}

const byDays = z.object({ days: dayCount });

export const analyticsApi = {
  /** Without a period, of all time. */
  "GET /v1/analytics/summary": {
    access: "account",
    query: z.object({ since: instant.optional(), from: dayWindow.optional() }),
    reply: reply<AnalyticsSummary>(),
  },
  "GET /v1/me/analytics": {
    access: "account",
    query: z.object({ period: dayWindow.default("30d") }),
    reply: reply<PersonalAnalytics | { incognito: true }>(),
  },
  "GET /v1/analytics/spend-breakdown": { access: "account", reply: reply<{ months: MonthCost[] }>() },
  "GET /v1/analytics/finops": { access: "account", query: byDays, reply: reply<FinopsSpendSummary>() },
  /** Without a period, of this month. */
  "GET /v1/analytics/privacy-stats": {
    access: "account",
    query: z.object({ since: z.union([instant, dayWindow, z.enum(["all", "cycle"])]).default("cycle") }),
    reply: reply<PrivacyStats>(),
  },
  "GET /v1/analytics/quality": { access: "account", query: byDays, reply: reply<QualitySignals>() },
  "GET /v1/analytics/latency": { access: "account", query: byDays, reply: reply<LatencyStats>() },
  "GET /v1/analytics/learning-state": {
    access: "account",
    reply: reply<{ task_classes: LearnedTaskClass[] }>(),
  },
  "GET /v1/metering/usage": { access: "account", reply: reply<MeteringUsage>() },
  "GET /v1/me/migration-status": { access: "account", reply: reply<MigrationStatus>() },
} satisfies Contract;
