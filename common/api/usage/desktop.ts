/** The calls that a desktop made with its own keys, and the account's figures that it shows and obeys. */
import { z } from "zod";
import { type BudgetPeriod, MAX_REPORTED } from "../../usage.ts";
import type { SpendLimits } from "../budgets.ts";
import { type Contract, reply } from "../contract.ts";

const tokens = z.int().min(0).max(MAX_REPORTED.tokens);

/** Figures only. A call can name no team, project or conversation, so it counts for its own account alone. */
const reportedCall = z.object({
  id: z.uuid(),
  turn_id: z.uuid(),
  at: z.int().min(0),
  vendor: z.string().max(64),
  model: z.string().min(1).max(256),
  input_tokens: tokens,
  output_tokens: tokens,
  cost_usd: z.number().min(0).max(MAX_REPORTED.costUsd),
  latency_ms: z.int().min(0).max(MAX_REPORTED.latencyMs),
  privacy_mode: z.enum(["smart", "private", "incognito"]),
});
export type ReportedCall = z.output<typeof reportedCall>;

export interface VendorSpending {
  vendor: string;
  key_source: string;
  calls: number;
  tokens_in: number;
  tokens_out: number;
  cost_usd: number;
  /** The calls that answered the user, and the time that they took together. */
  answered: number;
  latency_ms: number;
}

/** A spending limit, a budget rule or an administrator's envelope that stops calls. */
export interface BlockingCap {
  /** Completes "This message is over …". */
  label: string;
  /** Who can raise it, and where: the account's own limits, its budget rules, or an administrator. */
  limit: "per_day" | "per_month" | "rule" | "envelope";
  period: BudgetPeriod;
  metric: "cost_usd" | "tokens";
  block_at: number;
  lets_last_call_pass: boolean;
  /** Within the period that began at `since`. */
  used: number;
  since: number;
}

export interface AccountUsage extends Pick<SpendLimits, "per_message_usd" | "on_limit"> {
  caps: BlockingCap[];
  month_start: number;
  month: VendorSpending[];
  /** 0 while no answer of the month is rated. */
  avg_rating: number;
}

export const desktopUsageApi = {
  "GET /v1/usage/desktop": { access: "account", reply: reply<AccountUsage>() },
  /** Books each call once, however often it comes. The reply includes them. */
  "POST /v1/usage/desktop": {
    access: "account",
    body: z.object({ calls: z.array(reportedCall).max(MAX_REPORTED.calls) }),
    maxBodyBytes: 256 * 1_024,
    reply: reply<AccountUsage>(),
  },
} satisfies Contract;
