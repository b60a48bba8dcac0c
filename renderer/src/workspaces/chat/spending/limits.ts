/** Spending limits: the form that sets them, and the gate that a message passes before it is sent. */
import { readAmount } from "#common/amounts.ts";
import { SPEND_LIMIT_FIELDS, SPEND_LIMIT_RANGE, type SpendLimitField } from "#common/spendLimits.ts";
import { errorText } from "#ui/index.ts";
import {
  type CostEstimate,
  type LimitName,
  refusedField,
  type SpendingApi,
  type SpendLimits,
  type SpendLimitsChange,
} from "./api.ts";
import type { EstimateState } from "./estimate.ts";

/**
 * The keys are the limit names a check or a refusal can carry, and the values are worded to stand
 * before "limit" in a sentence.
 */
export const LIMIT_EXCEEDED_LABELS: Record<LimitName, string> = {
  per_message: "per message",
  per_day: "daily",
  per_month: "monthly",
};
/**
 * Object.hasOwn keeps inherited keys such as "toString" from counting as limits. Null, an empty
 * name and an unknown one give an empty string.
 */
export const exceededLabel = (name: string | null | undefined): string =>
  (name && Object.hasOwn(LIMIT_EXCEEDED_LABELS, name) && LIMIT_EXCEEDED_LABELS[name as LimitName]) || "";

/**
 * A block whose exceeded is null means that the limit could not be checked, not that it was
 * passed.
 */
export type SpendGate =
  | { action: "send"; exceeded: null }
  | { action: "confirm"; exceeded: string; reason?: string | undefined }
  | { action: "block"; exceeded: string | null; reason: string };

/**
 * The default reason also steps in when undefined is passed, as gateFromSendError does for an
 * error without a message.
 */
const blocked = (
  exceeded: string,
  reason = `This message is over your ${exceededLabel(exceeded)} limit.`,
): SpendGate => ({ action: "block", exceeded, reason });

/**
 * A failed check is judged before a missing estimate. Only the limit per message can be confirmed
 * past, and only while on_limit isn't "block"; with limits still null, it can be confirmed too. A
 * daily or monthly excess blocks whatever on_limit says.
 */
export function decideSendGate({
  estimateState,
  limits,
}: {
  estimateState: EstimateState;
  limits: SpendLimits | null;
}): SpendGate {
  const check = estimateState.estimate?.limit_check as CostEstimate["limit_check"];
  if (check && !check.ok) {
    const exceeded = check.exceeded ?? "";
    return exceeded === "per_message" && limits?.on_limit !== "block"
      ? { action: "confirm", exceeded }
      : blocked(exceeded);
  }
  // Testing for a number lets a limit of 0 count, while null means that none is set.
  const anyLimit = limits && SPEND_LIMIT_FIELDS.some(({ field }) => typeof limits[field] === "number");
  if (estimateState.status === "unavailable" && anyLimit && limits.on_limit === "block")
    return {
      action: "block",
      exceeded: null,
      reason: "Estimate unavailable, so your spending limit cannot be checked.",
    };
  return { action: "send", exceeded: null };
}

/** The service may know of a limit that the estimate did not. Its message says until when it holds. */
export function gateFromSendError(error: {
  code?: string | undefined;
  message?: string | undefined;
  overridable?: unknown;
  exceeded?: unknown;
}): SpendGate | null {
  if (error.code?.toLowerCase() !== "spend_limit_exceeded") return null;
  const exceeded = typeof error.exceeded === "string" ? error.exceeded : "";
  // The flag is of unknown type, so nothing but a real true opens the way to confirm.
  return error.overridable === true
    ? { action: "confirm", exceeded, reason: error.message }
    : blocked(exceeded, error.message);
}

export type SpendLimitDraft = Record<SpendLimitField, string>;
export type SpendLimitErrors = { [field: string]: string };
type SpendLimitSaving =
  { ok: true; limits: SpendLimits } | { ok: false; errors: SpendLimitErrors; formError: string };

export async function saveSpendLimits({
  api,
  draft,
  onLimit,
  base,
}: {
  api: SpendingApi;
  draft: SpendLimitDraft;
  onLimit: SpendLimits["on_limit"];
  base?: SpendLimits;
}): Promise<SpendLimitSaving> {
  const body: SpendLimitsChange = {
    on_limit: onLimit,
    per_message_usd: null,
    per_day_usd: null,
    per_month_usd: null,
    ...(base && { base }),
  };
  const errors: SpendLimitErrors = {};
  // Each field is read before returning, so the form can show all its errors at once, and nothing
  // is sent while one remains.
  for (const { field } of SPEND_LIMIT_FIELDS) {
    const parsed = readAmount(draft[field], SPEND_LIMIT_RANGE);
    if ("error" in parsed) errors[field] = parsed.error;
    else body[field] = parsed.value;
  }
  if (Object.keys(errors).length > 0) return { ok: false, errors, formError: "" };
  try {
    // The await must stay inside the try, or a rejected request would pass by the catch below.
    return { ok: true, limits: await api.putLimits(body) };
  } catch (error) {
    const refused = refusedField(error);
    if (refused) return { ok: false, errors: { [refused.field]: refused.message }, formError: "" };
    return { ok: false, errors: {}, formError: errorText(error) };
  }
}
