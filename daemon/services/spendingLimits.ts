/** Holds a question to the account's spending limits and budgets. A refusal says until when, and what would help. */
import type { AccountUsage, BlockingCap } from "#common/api/usage/desktop.ts";
import { endOfBudgetPeriod } from "#common/periods.ts";
import { CodedError } from "#node/errors.ts";

export type Limits = Pick<AccountUsage, "per_message_usd" | "on_limit" | "caps">;

export const NO_LIMITS: Limits = { per_message_usd: null, on_limit: "ask", caps: [] };

const WAYS_OUT: Partial<Record<BlockingCap["limit"], string>> = {
  rule: "You can raise it in the web app, under Usage and Budgets.",
  envelope: "An administrator of your service can raise it.",
};

const dollars = (value: number) => `$${value.toFixed(value < 0.1 ? 4 : 2)}`;
const formatAmount = ({ metric }: BlockingCap, value: number) =>
  metric === "tokens" ? `${Math.round(value).toLocaleString("en-US")} tokens` : dollars(value);
/** In the time zone of this computer, whose user reads it. */
const formatStart = (time: number) =>
  new Date(time).toLocaleString("en-US", {
    ...{ weekday: "short", month: "short", day: "numeric" },
    ...{ hour: "numeric", minute: "2-digit" },
  });

/** A limit of $0 leaves the free models. */
const isUsedUp = ({ used, block_at }: BlockingCap) => block_at > 0 && used >= block_at;

export const isBlocked = ({ caps }: Limits): boolean => caps.some(({ used, block_at }) => used >= block_at);

/** What a model may cost at the most that stands in for a failed one, since its user is not asked again. */
export function findStandInLimit({ caps, per_message_usd }: Limits): number | null {
  const left = caps.flatMap(({ metric, used, block_at, lets_last_call_pass }) => {
    const leftUsd = Math.max(block_at - used, 0);
    return metric !== "cost_usd" || (lets_last_call_pass && leftUsd > 0) ? [] : leftUsd;
  });
  const lowest = Math.min(per_message_usd ?? Number.POSITIVE_INFINITY, ...left);
  return Number.isFinite(lowest) ? lowest : null;
}

const refuse = (sentences: readonly (string | undefined)[], details: object) =>
  new CodedError("SPEND_LIMIT_EXCEEDED", sentences.filter(Boolean).join(" "), { details });

/** The limits as they stand once so much more is spent. */
export const addSpending = (limits: Limits, usd: number): Limits => ({
  ...limits,
  caps: limits.caps.map((cap) => (cap.metric === "cost_usd" ? { ...cap, used: cap.used + usd } : cap)),
});

/** Refuses what would go over a limit. Only the one for a single message gives way to the user's word. */
export function requireWithinLimits(limits: Limits, expectedUsd: number, confirmed: boolean): void {
  for (const cap of limits.caps) {
    const { label, limit, period, metric, used, since, block_at } = cap;
    // What costs nothing, such as a model on this computer, answers whatever was spent.
    if (metric === "cost_usd" && expectedUsd === 0) continue;
    const isOver = metric === "cost_usd" && !cap.lets_last_call_pass && used + expectedUsd > block_at;
    if (!isUsedUp(cap) && !isOver) continue;
    const over = `This message is over ${label} of ${formatAmount(cap, block_at)}`;
    throw refuse(
      [
        isUsedUp(cap) ? `${over}, which is used up.` : `${over}: it may cost up to ${dollars(expectedUsd)}.`,
        `It starts anew on ${formatStart(endOfBudgetPeriod(period, since))}.`,
        isUsedUp(cap) ? "Private mode still answers." : "A cheaper model or answer mode may still fit.",
        WAYS_OUT[limit],
      ],
      { exceeded: limit },
    );
  }
  const { per_message_usd, on_limit } = limits;
  const mayConfirm = on_limit === "ask";
  if (per_message_usd === null || expectedUsd <= per_message_usd || (confirmed && mayConfirm)) return;
  throw refuse(
    [
      `This message is over your per message limit of ${dollars(per_message_usd)}: it may cost up to ${dollars(expectedUsd)}.`,
      "A cheaper model or answer mode may still fit.",
    ],
    { exceeded: "per_message", overridable: mayConfirm },
  );
}
