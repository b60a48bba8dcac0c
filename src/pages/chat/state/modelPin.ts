/** The model that a turn is pinned to while the composer's picker names none, and the mode that it then runs in. */
import type { ModelPin } from "#common/chat/wire.ts";
import { parseAIPreference } from "#common/preferences.ts";
import type { ChatMode } from "#common/vocabulary.ts";
import type { ConversationSettings } from "../../../lib/chat/conversationSettings.ts";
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
  "prefs" | "freeRouter" | "vendorKeys" | "catalog" | "account" | "budgetMode" | "hasLockedModel"
>;

/** An AI mode holds over a default model, which the service then weighs after it. */
const outranksDefault = ({ account }: PinFacts): boolean =>
  parseAIPreference(account?.ai_preference).mode !== "multi-auto";

export const canSearch = ({ catalog }: Pick<PinFacts, "catalog">, pin: ModelPin): boolean =>
  catalog?.models?.find((model) => pinOf(model) === pin)?.options?.web_search?.supported !== false;

/** Whether "Web search" needs another model than this default one. */
const lacksSearch = (facts: PinFacts, pin: ModelPin): boolean =>
  facts.prefs.webSearch && !canSearch(facts, pin);

/** Favourites, ratings and budgets steer only a choice that is left to the service. */
const steersRouting = ({ account, budgetMode, prefs, hasLockedModel }: PinFacts): boolean =>
  hasLockedModel ||
  Boolean(account?.favorite_models?.length || account?.favorite_vendors?.length) ||
  (budgetMode ?? "normal") !== "normal" ||
  prefs.budget !== "balanced";

/** The models on this computer answer by themselves only for who has no key. */
function sharedDefault({ catalog, vendorKeys }: PinFacts): ModelPin | undefined {
  const { keyless_default_model: first, keyless_allowed_models: pins = [] } = catalog ?? {};
  const hasKey = Object.keys(vendorKeys).length > 0;
  return [first, ...pins].find((pin) => pin && !(hasKey && vendorOfPin(pin) === "ollama")) ?? undefined;
}

/**
 * The account's. A model of Ollama may be on the computer where its user's window runs: where the service has others of its
 * own, one of them answers in its place, and still no vendor.
 */
function findChosenDefault({ account, catalog }: PinFacts): ModelPin | undefined {
  const chosen = account?.default_model ? pinOf(account.default_model) : undefined;
  if (!chosen || vendorOfPin(chosen) !== "ollama") return chosen;
  const offered = (catalog?.models ?? []).filter(({ vendor }) => vendor === "ollama").map(pinOf);
  return offered.includes(chosen) ? chosen : (offered[0] ?? chosen);
}

const isChosenDefault = (facts: PinFacts, pin: ModelPin): boolean => findChosenDefault(facts) === pin;

/** Whoever has chosen a default on this computer wants no vendor in its place, also while it is away or can't search. */
const isChosenHere = (facts: PinFacts, pin: ModelPin): boolean =>
  vendorOfPin(pin) === "ollama" &&
  // A service that others reach knows nothing of the models in somebody's window.
  facts.catalog?.offers_local_models === true &&
  isChosenDefault(facts, pin);

/** Whoever has chosen a free default must not come to pay for another model by a web search, or by a privacy mode. */
const isChosenFree = (facts: PinFacts, pin: ModelPin): boolean =>
  isFreeModel(pin) && isChosenDefault(facts, pin);

const isOffered = ({ catalog }: PinFacts, pin: ModelPin): boolean =>
  catalog?.models?.some((model) => pinOf(model) === pin) ?? true;

const canRun = ({ vendorKeys, catalog }: PinFacts, pin: ModelPin): boolean =>
  Object.hasOwn(vendorKeys, vendorOfPin(pin) ?? "") ||
  Boolean(catalog?.keyless_allowed_models?.includes(pin));

function pinFromKeys(facts: PinFacts): ModelPin {
  const { vendorKeys } = facts;
  if (Object.keys(vendorKeys).length === 0) return sharedDefault(facts) ?? "auto";
  const pin = computeDefaultModelPin(vendorKeys, facts.catalog?.models);
  return isOffered(facts, pin) && Object.hasOwn(vendorKeys, vendorOfPin(pin) ?? "") ? pin : "auto";
}

function defaultPin(facts: PinFacts): ModelPin {
  if (outranksDefault(facts)) return "auto";
  const { prefs } = facts;
  const saved = isModelPinExplicit(prefs) ? prefs.modelPin : findChosenDefault(facts);
  if (!saved) return !steersRouting(facts) ? pinFromKeys(facts) : "auto";
  return canRun(facts, saved) || isChosenHere(facts, saved) ? saved : (sharedDefault(facts) ?? saved);
}

/** What a conversation began with holds over a default that has changed since. */
function defaultPinOf(facts: PinFacts, usualModel: ModelPin | null): ModelPin {
  // The service would not send it anywhere else either.
  if (vendorOfPin(usualModel) === "ollama" && usualModel && isOffered(facts, usualModel)) return usualModel;
  const pin = facts.prefs.modelPinExplicit ? facts.prefs.modelPin : defaultPin(facts);
  const isKept = pin !== "auto" && usualModel && isOffered(facts, usualModel) && canRun(facts, usualModel);
  return isKept ? usualModel : pin;
}

export function settleModelPin(
  facts: PinFacts,
  { composerPrivacy, usualModel }: Pick<ConversationSettings, "composerPrivacy" | "usualModel">,
): ModelPin {
  if (facts.freeRouter) return FREE_ROUTER_MODEL;
  const pin = defaultPinOf(facts, usualModel);
  const isChosen = facts.prefs.modelPinExplicit || isChosenHere(facts, pin) || isChosenFree(facts, pin);
  // The private modes refuse free models. Who has chosen one hears of it, and picks another.
  const isRefused = composerPrivacy !== "smart" && isFreeModel(pin);
  return (isRefused || lacksSearch(facts, pin)) && !isChosen ? "auto" : pin;
}

/** The model on this computer that the next question is for. One that answers only for want of a key is nobody's choice. */
export function findLocalModel(
  facts: PinFacts,
  { model, ...settings }: Pick<ConversationSettings, "model" | "composerPrivacy" | "usualModel">,
): ModelPin | undefined {
  const { usualModel } = settings;
  // Also while it is away: the service sends the conversation nowhere else then, and a draft must not go either.
  const usual = vendorOfPin(usualModel) === "ollama" ? usualModel : null;
  const pin = model ?? usual ?? settleModelPin(facts, settings);
  const isChosen = model !== null || pin === usualModel || isChosenHere(facts, pin);
  return isChosen && vendorOfPin(pin) === "ollama" ? pin : undefined;
}

/** Whether other models can answer beside this one. What a model on this computer has answered goes to its like only. */
export function hasCompanions({ catalog, vendorKeys }: PinFacts, pin: ModelPin): boolean {
  const isLocal = vendorOfPin(pin) === "ollama";
  const isReached = (vendor: string) => (isLocal ? vendor === "ollama" : Object.hasOwn(vendorKeys, vendor));
  return (
    pin !== "auto" &&
    Boolean(catalog?.models?.some((model) => isReached(model.vendor) && pinOf(model) !== pin))
  );
}

/** The mode that the service will run. "Auto" is one model, unless the account always wants several. */
export function expectMode(
  { account, prefs, budgetMode }: PinFacts,
  mode: ChatMode,
  pin: ModelPin,
): ChatMode {
  if (mode !== "auto") return mode;
  const preference = parseAIPreference(account?.ai_preference).mode;
  const staysSingle =
    pin !== "auto" ||
    preference.startsWith("solo") ||
    (budgetMode ?? "normal") !== "normal" ||
    prefs.budget === "cheap";
  if (staysSingle) return "single";
  return preference === "multi-manual" ? "council" : "single";
}

/** US dollars for a million tokens; undefined for a model that the service chooses. */
export function priceOf({ catalog }: Pick<PinFacts, "catalog">, pin: ModelPin | null) {
  const pricing = catalog?.models?.find((model) => pinOf(model) === pin)?.pricing;
  if (pricing?.free) return { input: 0, output: 0 };
  const { input_per_mtok: input, output_per_mtok: output } = pricing ?? {};
  return typeof input === "number" && typeof output === "number" ? { input, output } : undefined;
}
