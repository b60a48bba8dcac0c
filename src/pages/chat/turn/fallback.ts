/**
 * After a vendor has refused the key or the bill: asks the others, then the free router. Where the user has picked a model
 * for the conversation, another vendor gets it only when they say so.
 */
import type { ModelPin, OrchestrateRequest, OrchestrateResult, Usage } from "#common/chat/wire.ts";
import { isVendorId, vendorLabel } from "#common/vendors.ts";
import { choosePanel, FREE_ROUTER_MODEL, isFreeModel, pinOf, vendorOfPin } from "../../../lib/chat/models.ts";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import { getVendorKeys } from "../../../lib/vault/vendorKeys.ts";
import { needsConfirmation, postTurn } from "../api.ts";
import { priceOf } from "../state/modelPin.ts";
import { finishTurn, replyText } from "./finish.ts";
import { ANSWERED_TEXTS } from "./replyTexts.ts";
import type { Turn } from "./turn.ts";
import { detectVendorFailureText, type VendorFailure } from "./vendorFailure.ts";

const ROUTES = [
  { mode: "auto", vendor: "auto", pin: undefined },
  { mode: "single", vendor: "openrouter", pin: FREE_ROUTER_MODEL },
] as const;

/** When nobody has. */
const FAILED_TEXTS = {
  key: ({ label }: { label: string }) =>
    `Could not use ${label} due to API key authentication. Add or fix your key and retry.`,
  balance: ({ reason }: { reason: string }) =>
    `${reason}\n\nTop up or raise the limit there and retry, or pick another model.`,
};

export function isUsableFallbackReply(reply: OrchestrateResult, failedVendor: string): boolean {
  if (!reply.usage?.output_tokens && detectVendorFailureText(replyText(reply))) return false;
  return Boolean(
    reply.usage?.output_tokens ||
      reply.byok_fallback ||
      reply.byok_fallback_reason ||
      (reply.vendor && reply.vendor !== failedVendor) ||
      (reply.model && !reply.model.startsWith(`${failedVendor}:`)),
  );
}

async function askOthers(turn: Turn, request: OrchestrateRequest, failedVendor: string) {
  // The private modes refuse free models.
  for (const { mode, vendor, pin } of turn.privacy === "smart" ? ROUTES : [ROUTES[0]]) {
    await syncVendorKeysFromServer();
    const { data } = await postTurn(
      {
        ...request,
        mode,
        stream: false,
        endpoints: getVendorKeys(),
        prompt_options: { ...request.prompt_options, model_pin: pin ?? null, default_pin: true },
        prefs_override: {
          ...request.prefs_override,
          preferred_vendor: vendor,
          ai_preference: vendor,
          __forced_model: pin,
          blocked_vendors: [...new Set([...(request.prefs_override?.blocked_vendors ?? []), failedVendor])],
        },
      },
      turn.requestOptions,
    );
    if (!needsConfirmation(data) && isUsableFallbackReply(data, failedVendor)) return data;
  }
  return null;
}

/** Whoever has a free model answer by default has chosen it, too: nobody who costs something takes its place unasked. */
function findPicked({ plan, page }: Turn): ModelPin | null {
  const isFree = isFreeModel(plan.modelPin) || priceOf(page.getState(), plan.modelPin)?.output === 0;
  return plan.turnModelOverride ?? (isFree ? plan.modelPin : null);
}

/** Another vendor's model that could answer in place of the picked one. */
export function findOther(turn: Turn): ModelPin | undefined {
  const vendor = turn.plan.freeRouter ? null : vendorOfPin(findPicked(turn));
  // Whoever has picked a model on this computer may do so to keep the conversation here.
  if (!vendor || vendor === "ollama") return undefined;
  const { catalog, account } = turn.page.getState();
  const refused = [vendor, ...(turn.plan.failedVendors ?? []), ...(account?.blocked_vendors ?? [])];
  const others = (catalog?.models ?? []).filter((model) => !refused.includes(model.vendor));
  return choosePanel(others, 1)[0];
}

/** A router's free models answer without a balance. Their hosts may learn from the question, so its user says so first. */
function findFree({ page, plan, privacy }: Turn, vendor: string): ModelPin | undefined {
  // The private modes refuse them, and one that is used up for today is so with the others.
  if (privacy !== "smart" || isFreeModel(plan.turnModelOverride ?? plan.modelPin)) return undefined;
  const models = page.getState().catalog?.models ?? [];
  const model = models.find((one) => one.vendor === vendor && one.free && one.available);
  return model && pinOf(model);
}

/** Fails only when the turn is stopped. */
export async function runVendorFallback(
  turn: Turn,
  request: OrchestrateRequest,
  { vendor, cause, reason }: VendorFailure,
  /** What the failure has cost all the same. */
  spent: Usage | null | undefined,
): Promise<void> {
  if (spent) turn.spentBefore.push(spent);
  const reply = findPicked(turn) ? null : await askOthers(turn, request, vendor).catch(() => null);
  turn.signal.throwIfAborted();
  const label = isVendorId(vendor) ? vendorLabel(vendor) : vendor;
  if (turn.isOpen())
    turn.page.setState({
      vendorAuthError: reply || cause === "balance" ? null : vendor,
      keyBannerDismissed: Boolean(reply),
    });
  if (reply) {
    finishTurn(turn, reply, {
      fallback_from_vendor_auth: true,
      fallback_reason: `${label} vendor failure -> auto fallback`,
    });
    turn.conversation.setState({ notice: ANSWERED_TEXTS[cause](label) });
    return;
  }
  turn.putAnswer({
    content: FAILED_TEXTS[cause]({ label, reason }),
    error: true,
    retryable: true,
    plan: turn.plan,
    action: { label: "Open vendor keys →", href: "/app/vendors" },
    other: findOther(turn) ?? (cause === "balance" ? findFree(turn, vendor) : undefined),
  });
  // The answer's place says it.
  turn.conversation.setState({ notice: null });
}
