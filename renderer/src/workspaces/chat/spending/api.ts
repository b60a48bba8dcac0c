/** The account's spending endpoints, and how their failures reach the caller: always with a code. */

import { errorText } from "#ui/index.ts";
import { type ApiReply, type ApiRequest, apiBridge } from "../../../lib/bridge/index.ts";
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
export type SpendLimitsChange = Omit<SpendLimits, "spent_today_usd" | "spent_month_usd">;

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

type SpendingTransport = (request: ApiRequest) => Promise<ApiReply>;

export interface SpendingApi {
  estimate(input: EstimateInput): Promise<CostEstimate>;
  getLimits(): Promise<SpendLimits>;
  putLimits(limits: SpendLimitsChange): Promise<SpendLimits>;
}

export function spendingApi(transport: SpendingTransport = apiBridge.request): SpendingApi {
  async function request<T>(method: string, path: string, body?: unknown): Promise<T> {
    let reply: ApiReply;
    try {
      reply = await transport(body === undefined ? { method, path } : { method, path, body });
    } catch (error) {
      if ((error as { code?: string } | undefined)?.code) throw error;
      throw new SpendingError("No connection. Try again.", "network");
    }
    if (reply.ok) return reply.data as T;
    const { code, message, field } = reply.error as { code?: string; message?: string; field?: string };
    throw new SpendingError(message || "Spending controls are unavailable.", code || "unavailable", field);
  }

  return {
    estimate: (input) => request("POST", "/v1/orchestrate/estimate", input),
    getLimits: () => request("GET", "/v1/account/spend-limits"),
    putLimits: (limits) => request("PUT", "/v1/account/spend-limits", limits),
  };
}

/** The field of the limits form that the service refused, with its reason. */
export function refusedField(error: unknown): { field: string; message: string } | undefined {
  const { code, field } = error as Partial<SpendingError>;
  if (code !== "invalid_spend_limit" || !field) return undefined;
  return { field, message: errorText(error, "This amount is not allowed.") };
}
