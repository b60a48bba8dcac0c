/** Holds a question to the account's spending limits and budgets. */
import type { AccountUsage, BlockingCap } from "#common/api/usage/desktop.ts";
import { refuseCommand } from "#node/commands.ts";

export type Limits = Pick<AccountUsage, "per_message_usd" | "on_limit" | "caps">;

export const NO_LIMITS: Limits = { per_message_usd: null, on_limit: "ask", caps: [] };

const dollars = (value: number) => `$${value.toFixed(value < 0.1 ? 4 : 2)}`;

/** A limit of $0 leaves the free models. */
const isUsedUp = ({ used, block_at }: BlockingCap) => block_at > 0 && used >= block_at;

export const isBlocked = ({ caps }: Limits): boolean => caps.some(({ used, block_at }) => used >= block_at);

/** Refuses what would go over a limit. Only the one for a single message gives way to the user's word. */
export function requireWithinLimits(limits: Limits, expectedUsd: number, confirmed: boolean): void {
  const stop = (reason: string) =>
    refuseCommand(
      "SPEND_LIMIT_EXCEEDED",
      `This message is over ${reason}. Choose a cheaper model or answer mode, or change the limit in your account.`,
    );
  const stopAt = (label: string, limit: number) =>
    stop(`${label} of ${dollars(limit)}: it may cost up to ${dollars(expectedUsd)}`);

  for (const cap of limits.caps) {
    const { label, metric, used, block_at } = cap;
    if (metric === "tokens") {
      if (isUsedUp(cap)) throw stop(`${label} of ${Math.round(block_at).toLocaleString("en-US")} tokens`);
    } else if (isUsedUp(cap) || (!cap.lets_last_call_pass && used + expectedUsd > block_at))
      throw stopAt(label, block_at);
  }
  const { per_message_usd, on_limit } = limits;
  if (per_message_usd !== null && expectedUsd > per_message_usd && !(confirmed && on_limit === "ask"))
    throw stopAt("your per message limit", per_message_usd);
}
