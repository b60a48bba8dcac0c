/** The account's spending endpoints, and how their failures reach the caller: always with a code. */

import { errorText } from "#ui/index.ts";
import { accountBridge, type Result } from "../../../lib/bridge/index.ts";
import type { ChatMode, ChatStrategy } from "../preferences.ts";

export type LimitName = "per_message" | "per_day" | "per_month";

/** What one draft is expected to cost. */
export interface CostEstimate {
  input_tokens: number;
  max_output_tokens: number;
  /** Null when a cost can't be given. */
  cost_low_usd: number | null;
  cost_high_usd: number | null;
  limit_check?: { ok: boolean; exceeded?: LimitName | null } | null;
}

export interface EstimateInput {
  prompt: string;
  model: { vendor: string; modelId: string } | undefined;
  strategy: ChatStrategy;
  mode: ChatMode;
}

export interface SpendLimits {
  per_message_usd: number | null;
  per_day_usd: number | null;
  per_month_usd: number | null;
  on_limit: "ask" | "block";
  spent_today_usd?: number;
  spent_month_usd?: number;
}
type OwnLimits = Omit<SpendLimits, "spent_today_usd" | "spent_month_usd">;
export interface SpendLimitsChange extends OwnLimits {
  /** The limits as the user saw them. */
  base?: OwnLimits;
}

export class SpendingError extends Error {
  override name = "SpendingError";
  readonly code: string;
  readonly field: string | undefined;
  constructor(message: string, code: string, field?: string) {
    super(message);
    this.code = code;
    this.field = field;
  }
}

export interface SpendingApi {
  estimate(input: EstimateInput): Promise<CostEstimate>;
  getLimits(): Promise<SpendLimits>;
  putLimits(limits: SpendLimitsChange): Promise<SpendLimits>;
}

const toSpendLimits = (stored: Result<"account.limitSpending">): SpendLimits => ({
  per_message_usd: stored.perMessage ?? null,
  per_day_usd: stored.perDay ?? null,
  per_month_usd: stored.perMonth ?? null,
  on_limit: stored.onLimit,
  spent_today_usd: stored.spentToday,
  spent_month_usd: stored.spentThisMonth,
});

const fromSpendLimits = (limits: OwnLimits) => ({
  ...(limits.per_message_usd !== null && { perMessage: limits.per_message_usd }),
  ...(limits.per_day_usd !== null && { perDay: limits.per_day_usd }),
  ...(limits.per_month_usd !== null && { perMonth: limits.per_month_usd }),
  onLimit: limits.on_limit,
});

export const spendingApi = ({
  limitSpending,
}: Pick<typeof accountBridge, "limitSpending"> = accountBridge): SpendingApi => ({
  /** A draft leaves this computer only when it is sent, so the estimate is worked out here. */
  estimate: () => Promise.reject(new SpendingError("Estimate unavailable", "unavailable")),
  getLimits: async () => toSpendLimits(await limitSpending()),
  putLimits: async ({ base, ...limits }) =>
    toSpendLimits(
      await limitSpending({ ...fromSpendLimits(limits), ...(base && { base: fromSpendLimits(base) }) }),
    ),
});

/** The field of the limits form that the service refused, with its reason. */
export function refusedField(error: unknown): { field: string; message: string } | undefined {
  const { code, field } = error as Partial<SpendingError>;
  if (code !== "invalid_spend_limit" || !field) return undefined;
  return { field, message: errorText(error, "This amount is not allowed.") };
}
