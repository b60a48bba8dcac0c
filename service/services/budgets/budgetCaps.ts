/** Spending limits, rules and envelopes in one form, so that one check and one alert serve all three. */
import type { BudgetRule, Envelope, SpendLimits } from "#common/api/budgets.ts";
import { dayKey } from "#common/periods.ts";
import type { BudgetPeriod } from "#common/usage.ts";
import type { CallScope } from "../ledger/callReports.ts";
import type { Notice } from "../notifications/notificationRules.ts";

/** Everybody whom the host has let in, or only one of them with their own guests. */
export interface Party {
  readonly hostId: string;
  readonly guestId?: string | undefined;
}

export interface Cap {
  readonly id: string;
  readonly limit: "per_day" | "per_month" | "rule" | "envelope";
  readonly ruleId?: string;
  /** Completes "… has reached its limit". */
  readonly name: string;
  readonly owner: Pick<CallScope, "accountId" | "teamId" | "projectId" | "keySource"> & {
    /** For people who were let in by others. */
    readonly party?: Party;
    /** For all who may only read in the team. */
    readonly only?: "ofReaders";
  };
  readonly period: BudgetPeriod;
  readonly metric: "cost_usd" | "tokens";
  readonly quota: number;
  readonly warnAt: number | null;
  readonly blockAt: number | null;
  /** Whether the call that crosses `blockAt` may still be made. */
  readonly letsLastCallPass?: boolean;
  /** Without them, the account's notification settings choose. */
  readonly channels?: Notice["channels"];
}

/** An envelope that blocks warns from this share of its cap on, as its page does. */
const NEAR_LIMIT = 0.9;

export function capsOfLimits(accountId: string, limits: SpendLimits): Cap[] {
  const amounts = [
    ["per_day", "daily", limits.per_day_usd],
    ["per_month", "monthly", limits.per_month_usd],
  ] as const;
  return amounts.flatMap(([limit, period, quota]) =>
    quota === null
      ? []
      : {
          id: limit,
          limit,
          name: `Your ${period} spending`,
          owner: { accountId },
          period,
          metric: "cost_usd",
          quota,
          warnAt: null,
          blockAt: quota,
        },
  );
}

export function capsOfRule(accountId: string, rule: BudgetRule): Cap[] {
  const channels = (["in_app", "email"] as const).filter((channel) =>
    channel === "email" ? rule.notify_email : rule.notify_inapp,
  );
  const quotas = [
    ["cost_usd", rule.metric !== "tokens" && rule.quota_usd],
    ["tokens", rule.metric !== "cost_usd" && rule.quota_tokens],
  ] as const;
  return quotas.flatMap(([metric, quota]) =>
    rule.enabled && quota
      ? {
          id: `${rule.id} ${metric}`,
          limit: "rule",
          ruleId: rule.id,
          name: `Your ${rule.scope} ${metric === "tokens" ? "token " : ""}budget`,
          owner: { accountId },
          period: rule.scope,
          metric,
          quota,
          warnAt: (quota * rule.warn_pct) / 100,
          blockAt: (quota * rule.hard_pct) / 100,
          channels,
        }
      : [],
  );
}

const OWNER_FIELDS = { user: "accountId", team: "teamId", project: "projectId" } as const;

export const capOfEnvelope = (
  { id, scope, scope_id, period, cap_usd, on_breach }: Envelope,
  ownerName = scope === "user" ? "you" : `this ${scope}`,
): Cap => ({
  id,
  limit: "envelope",
  name: `The ${period} budget that an administrator set for ${ownerName}`,
  owner: { [OWNER_FIELDS[scope]]: scope_id },
  period,
  metric: "cost_usd",
  quota: cap_usd,
  warnAt: on_breach === "warn" ? cap_usd : cap_usd * NEAR_LIMIT,
  blockAt: on_breach === "warn" ? null : cap_usd,
  letsLastCallPass: on_breach === "soft-block",
});

export function formatAmount({ metric }: Pick<Cap, "metric">, amount: number): string {
  if (metric === "tokens") return `${Math.round(amount).toLocaleString("en-US")} tokens`;
  // Of a limit of two cents, one and a half are not the same as two.
  const exact = amount.toFixed(4).replace(/0{1,2}$/, "");
  return `$${amount < 1 ? exact : amount.toFixed(2)}`;
}

/** When a period begins anew. All of them do at midnight. */
export const describeStart = (endsAt: number): string => `${dayKey(endsAt)} at 00:00 UTC`;

export const describeUse = (cap: Cap, used: number): string =>
  `${cap.name} stands at ${formatAmount(cap, used)} of ${formatAmount(cap, cap.quota)}.`;
