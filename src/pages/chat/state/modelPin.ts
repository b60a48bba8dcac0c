/** The model that a turn is pinned to while the composer's picker names none. */
import type { ModelPin } from "#common/chat/wire.ts";
import { parseAIPreference } from "#common/preferences.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import {
  computeDefaultModelPin,
  FREE_ROUTER_MODEL,
  isFreeModel,
  isModelPinExplicit,
  pinOf,
  vendorOfPin,
} from "../../../lib/chat/models.ts";
import type { PageState } from "./page.ts";

export type PinFacts = Pick<
  PageState,
  | "prefs"
  | "freeRouter"
  | "pinFollowsKeys"
  | "vendorKeys"
  | "catalog"
  | "account"
  | "budgetMode"
  | "hasLockedModel"
>;

/** "Web search" and an AI mode hold over a default model, which the service then weighs after them. */
const outranksDefault = ({ account, prefs }: PinFacts): boolean =>
  prefs.webSearch || parseAIPreference(account?.ai_preference).mode !== "multi-auto";

/** Favourites, ratings and budgets steer only a choice that is left to the service. */
const steersRouting = ({ account, budgetMode, prefs, hasLockedModel }: PinFacts): boolean =>
  hasLockedModel ||
  Boolean(account?.favorite_models?.length || account?.favorite_vendors?.length) ||
  (budgetMode ?? "normal") !== "normal" ||
  prefs.budget !== "balanced";

const sharedDefault = ({ catalog }: PinFacts): ModelPin | undefined =>
  catalog?.keyless_default_model || catalog?.keyless_allowed_models?.[0];

function pinFromKeys(facts: PinFacts): ModelPin {
  const { vendorKeys, catalog } = facts;
  if (Object.keys(vendorKeys).length === 0) return sharedDefault(facts) ?? "auto";
  const pin = computeDefaultModelPin(vendorKeys);
  const isOffered = catalog?.models?.some((model) => pinOf(model) === pin) ?? true;
  return isOffered && Object.hasOwn(vendorKeys, vendorOfPin(pin) ?? "") ? pin : "auto";
}

function defaultPin(facts: PinFacts): ModelPin {
  if (outranksDefault(facts)) return "auto";
  const { prefs, account, vendorKeys, catalog } = facts;
  const saved = isModelPinExplicit(prefs)
    ? prefs.modelPin
    : account?.default_model && pinOf(account.default_model);
  if (!saved) return facts.pinFollowsKeys && !steersRouting(facts) ? pinFromKeys(facts) : "auto";
  const canRun =
    Object.hasOwn(vendorKeys, vendorOfPin(saved) ?? "") || catalog?.keyless_allowed_models?.includes(saved);
  return canRun ? saved : (sharedDefault(facts) ?? saved);
}

export function settleModelPin(facts: PinFacts, privacy: PrivacyMode): ModelPin {
  if (facts.freeRouter) return FREE_ROUTER_MODEL;
  if (facts.prefs.modelPinExplicit) return facts.prefs.modelPin;
  const pin = defaultPin(facts);
  // The private modes refuse free models, and this one is not the user's own choice.
  return privacy !== "smart" && isFreeModel(pin) ? "auto" : pin;
}
