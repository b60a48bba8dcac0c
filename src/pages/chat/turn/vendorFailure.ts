/** Recognises a vendor's own words for a bad key or an empty balance, in a refusal or inside an answer. */
import type { OrchestrateResult, TraceStage } from "#common/chat/wire.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { hasVendorFailed, routedModel } from "./stages.ts";

const VENDOR_FAILURE_PATTERNS =
  /(api|invalid|missing)[_ -]?key|unauthoriz|forbidden|credit balance is too low|purchase credits|insufficient credit|quota/;

const BALANCE_PATTERNS = /credit|billing|quota/;

/** "together" is more often a plain word than a vendor. */
const NAMED_VENDORS = VENDOR_IDS.filter((id) => id !== "together");

/** Of a vendor's own words. The service's refusals have other codes, and may name a project "API keys". */
const VENDOR_CODE = /^provider_/;

export interface VendorFailure {
  /** Its id, where the words name it. */
  vendor: string;
  /** A used-up balance is no reason to replace a good key. */
  cause: "key" | "balance";
  /** As the vendor says it: topping up helps nobody who has reached a limit of their own. */
  reason: string;
}

export function detectVendorFailureText(text: string | undefined): VendorFailure | null {
  const lower = text?.toLowerCase() ?? "";
  if (!text || !VENDOR_FAILURE_PATTERNS.test(lower)) return null;
  return {
    vendor: NAMED_VENDORS.find((name) => lower.includes(name)) ?? "configured vendor",
    cause: BALANCE_PATTERNS.test(lower) ? "balance" : "key",
    reason: text,
  };
}

export function detectVendorAuthFailure(failure: unknown): VendorFailure | null {
  if (!(failure instanceof ApiError) || ![400, 401, 402, 403].includes(failure.status ?? 0)) return null;
  const isVendors = failure.code === undefined || VENDOR_CODE.test(failure.code);
  return isVendors ? detectVendorFailureText(failure.message) : null;
}

/** A stream has begun with status 200 by the time the vendor refuses, so its stages tell who did. */
export function detectFailureInStream(failure: unknown, stages: readonly TraceStage[]): VendorFailure | null {
  if (!(failure instanceof ApiError) || failure.code !== "stream_error") return null;
  if (!hasVendorFailed(stages)) return null;
  const found = detectVendorFailureText(failure.message);
  return found && { ...found, vendor: vendorOfPin(routedModel(stages)) ?? found.vendor };
}

/**
 * An answer may well speak of keys and billing; it is a failure only when no model wrote it. One that a tight budget has
 * limited is marked as degraded, too.
 */
export const detectFailureInReply = (reply: OrchestrateResult): VendorFailure | null =>
  reply.usage?.output_tokens === 0 || (reply.degraded && !reply.usage?.output_tokens)
    ? detectVendorFailureText(reply.answer ?? reply.content)
    : null;
