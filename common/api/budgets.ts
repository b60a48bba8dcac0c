/** What an account may spend on models. */
import { z } from "zod";
import {
  BREACH_ACTIONS,
  BUDGET_METRICS,
  BUDGET_PERIODS,
  ENVELOPE_PERIODS,
  ENVELOPE_SCOPES,
} from "../usage.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { requiredText, saveBase } from "./schemas.ts";

/** US dollars; null for no limit. An emptied field of a form arrives as an empty text. */
const limit = z.preprocess(
  (value) => (value === "" ? null : value),
  z.number("A spending limit is an amount in US dollars, or none.").min(0).nullable().default(null),
);

const spendLimits = z.object({
  per_message_usd: limit,
  per_day_usd: limit,
  per_month_usd: limit,
  /** Whether the owner may be asked to send a message all the same. */
  on_limit: z.enum(["ask", "block"]).default("ask"),
});
export type SpendLimits = z.output<typeof spendLimits>;

const limitsAndSpending = reply<SpendLimits & { spent_today_usd: number; spent_month_usd: number }>();

export const spendLimitsApi = {
  "GET /v1/account/spend-limits": { access: "account", reply: limitsAndSpending },
  "PUT /v1/account/spend-limits": {
    access: "account",
    body: spendLimits.extend({ base: saveBase }),
    reply: limitsAndSpending,
  },
} satisfies Contract;

const percent = z.number().positive().max(100);

export const ruleFields = z
  .object({
    scope: z.enum(BUDGET_PERIODS),
    metric: z.enum(BUDGET_METRICS),
    warn_pct: percent,
    hard_pct: percent,
    quota_tokens: z.number().positive("The token quota must be above 0.").optional(),
    quota_usd: z.number().positive("The dollar quota must be above 0.").optional(),
    notify_email: z.boolean(),
    notify_inapp: z.boolean(),
    /** Left out, it keeps its value. */
    enabled: z.boolean().optional(),
  })
  .refine((rule) => rule.warn_pct <= rule.hard_pct, "Warn % must be ≤ Hard %.")
  .refine(
    (rule) => rule.metric === "cost_usd" || rule.quota_tokens,
    "Quota tokens is required for this metric.",
  )
  .refine((rule) => rule.metric === "tokens" || rule.quota_usd, "Quota USD is required for this metric.");
export type BudgetRuleFields = z.output<typeof ruleFields>;
export type BudgetRule = BudgetRuleFields & { id: string; enabled: boolean };

/** Where an account stands against its monthly budget. */
export interface BudgetState {
  mode: "normal" | "constrained" | "critical";
  spend_ratio: { monthly: number };
  current_spend: { this_month: number; today: number };
  hard_limit: { monthly: number } | null;
  soft_limit: { monthly: number } | null;
  /** Over the last 24 hours. */
  burn_rate_per_hour: number;
  /** Null unless the hard limit would be reached within this month. */
  projected_exhaustion_at: string | null;
}

/** A limit on the account's spending, and where it stands in its present period. */
export interface BudgetStanding {
  /** Completes "… stands at". */
  name: string;
  /** Missing for a limit that is no rule of the account's own. */
  rule_id?: string;
  set_by: "owner" | "administrator";
  metric: "cost_usd" | "tokens";
  used: number;
  quota: number;
  starts_anew: string;
}

export const budgetRulesApi = {
  "GET /v1/budget/state": {
    access: "account",
    alias: ["GET /v1/account/budget/state"],
    reply: reply<BudgetState>(),
  },
  "GET /v1/finops/budgets": {
    access: "account",
    reply: reply<{ rules: BudgetRule[]; standings: BudgetStanding[] }>(),
  },
  "POST /v1/finops/budgets": {
    access: "account",
    body: ruleFields,
    reply: reply<{ rule: BudgetRule }>(),
  },
  "PUT /v1/finops/budgets/:id": {
    access: "account",
    body: ruleFields.safeExtend({ base: saveBase }),
    reply: emptyReply,
  },
  "DELETE /v1/finops/budgets/:id": { access: "account", reply: emptyReply },
} satisfies Contract;

const envelopeFields = z.object({
  scope: z.enum(ENVELOPE_SCOPES),
  scope_id: requiredText(320),
  period: z.enum(ENVELOPE_PERIODS),
  cap_usd: z.number().positive(),
  on_breach: z.enum(BREACH_ACTIONS),
});
export type EnvelopeFields = z.output<typeof envelopeFields>;
/** An administrator's cap on a user, a team or a project. */
export type Envelope = EnvelopeFields & { id: string };
/** `name` is the user's address, the team's name or the project's title. */
export type BudgetEnvelope = Envelope & { name: string; current_usage_usd: number };

export const envelopesApi = {
  "GET /v1/budget": { access: "admin", audit: "budget_envelopes.read", reply: reply<BudgetEnvelope[]>() },
  /** What each account may cost a month on the operator's keys where no envelope names it; null for no limit. */
  "GET /v1/budget/usual": {
    access: "admin",
    audit: "budget_envelopes.read",
    reply: reply<{ monthly_usd: number | null }>(),
  },
  /** Replaces the envelope of the same scope, id and period. A user may also be named by e-mail address, a team or project by name. */
  "PUT /v1/budget": {
    access: "admin",
    audit: "budget_envelope.set",
    body: envelopeFields,
    reply: emptyReply,
  },
  "DELETE /v1/budget/:id": { access: "admin", audit: "budget_envelope.delete", reply: emptyReply },
} satisfies Contract;
