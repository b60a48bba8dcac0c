/** For tests and samples: calls that are booked as the assistant books them, without a vendor. */
import { createAudit } from "../../../services/audit.ts";
import { createCalls, type NewCall } from "../../../services/ledger/calls.ts";
import type { TestCloud } from "../../../testing/testCloud.ts";

export function bookCall(cloud: TestCloud, accountId: string, fields: Partial<NewCall> = {}): string {
  const call: NewCall = {
    accountId,
    purpose: "chat",
    vendor: "openai",
    modelId: "gpt-4o",
    keySource: "own",
    inputTokens: 1_000,
    outputTokens: 100,
    costUsd: 0.25,
    latencyMs: 800,
    ...fields,
  };
  const {
    vendor,
    modelId,
    status = "ok",
    privacyMode = "smart",
    inputTokens: tokensIn,
    outputTokens: tokensOut,
  } = call;
  cloud.use(createAudit).append({
    accountId,
    kind: "model_call",
    callType: "byok",
    vendor,
    modelId,
    status,
    privacyMode,
    tokensIn,
    tokensOut,
  });
  return cloud.use(createCalls).book(call);
}

/** Ten dollars a month, with a warning at eight. */
export const MONTHLY_RULE = {
  scope: "monthly",
  metric: "cost_usd",
  warn_pct: 80,
  hard_pct: 100,
  quota_usd: 10,
  notify_email: false,
  notify_inapp: true,
};
