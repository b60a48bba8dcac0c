/** How a choice of model is written, and the order of the vendors in the pickers. */

import type { Attribution, ModelPin } from "#common/chat/wire.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { isVendorId, type VendorId, vendorLabel } from "#common/vendors.ts";

/** The service's shared free router. */
export const FREE_ROUTER_MODEL = "openrouter:openrouter/free";

/** In the pickers, before the others. */
export const VENDOR_ORDER: readonly string[] = [
  "openai",
  "anthropic",
  "google",
  "xai",
  "deepseek",
  "mistral",
  "cohere",
  "openrouter",
  "groq",
] satisfies VendorId[];

export interface VendorChoice {
  id: string;
  vendor: string | null;
  label: string;
}

export const VENDOR_CHOICES: readonly VendorChoice[] = [
  { id: "auto", vendor: null, label: "Auto (Corvane picks)" },
  { id: "anthropic", vendor: "anthropic", label: vendorLabel("anthropic") },
  { id: "openai", vendor: "openai", label: vendorLabel("openai") },
  { id: "google", vendor: "google", label: vendorLabel("google") },
  { id: "deepseek", vendor: "deepseek", label: vendorLabel("deepseek") },
  { id: "openrouter", vendor: "openrouter", label: "Free (auto)" },
];

export const vendorRank = (id: string): number =>
  VENDOR_ORDER.includes(id) ? VENDOR_ORDER.indexOf(id) : VENDOR_ORDER.length;

export const pinOf = (model: { vendor: string; model_id: string }): ModelPin =>
  `${model.vendor}:${model.model_id}`;

/** The account's default model; "auto" where it has none. */
export const pinOfDefault = ({ default_model }: Partial<AccountPreferences>): ModelPin =>
  default_model ? pinOf(default_model) : "auto";

export function vendorOfPin(pin: ModelPin | null | undefined): string | null {
  const colon = pin?.indexOf(":") ?? -1;
  return pin && colon > 0 ? pin.slice(0, colon) : null;
}

/** The pin without its vendor. A name that stands alone stays whole: those of local models hold colons of their own. */
export const modelOfPin = (pin: ModelPin): string =>
  isVendorId(vendorOfPin(pin)) ? pin.slice(pin.indexOf(":") + 1) : pin;

export const isFreeModel = (pin: ModelPin | null | undefined): boolean =>
  pin === FREE_ROUTER_MODEL || Boolean(pin?.endsWith(":free"));

/** False while the pin is only a default, which follows the vendor keys. */
export const isModelPinExplicit = (prefs: { modelPin?: unknown; modelPinExplicit?: unknown }): boolean =>
  Boolean(prefs.modelPinExplicit) ||
  (Boolean(prefs.modelPin) && prefs.modelPin !== "auto" && prefs.modelPin !== FREE_ROUTER_MODEL);

interface Offered {
  readonly vendor: string;
  readonly model_id: string;
  readonly available?: boolean;
  readonly secondary?: boolean;
  readonly free?: boolean;
}

/** The models that may answer unasked, in the service's order. */
const listDefaults = (models: readonly Offered[]) =>
  models.filter(({ secondary, free }) => !secondary && !free);

/** The pin that stands for a vendor when only the vendor is chosen: its first model in the service's list. */
export function firstPinOf(vendor: string, models: readonly Offered[] = []): ModelPin | undefined {
  const first = listDefaults(models).find((model) => model.vendor === vendor);
  return first && pinOf(first);
}

export function computeDefaultModelPin(
  vendorKeys: Record<string, unknown>,
  models: readonly Offered[] | undefined,
): ModelPin {
  const pins = Object.keys(vendorKeys)
    .sort()
    .map((vendor) => firstPinOf(vendor, models));
  return pins.find(Boolean) ?? FREE_ROUTER_MODEL;
}

/** Models that can answer side by side: the first of each vendor, then the second ones. */
export function choosePanel(models: readonly Offered[], size: number): ModelPin[] {
  const usable = listDefaults(models).filter(({ available }) => available);
  const rankOf = (model: Offered) => usable.filter(({ vendor }) => vendor === model.vendor).indexOf(model);
  return [...usable]
    .sort((a, b) => rankOf(a) - rankOf(b))
    .slice(0, size)
    .map(pinOf);
}

/** The model that the user has chosen; null leaves the choice to the service. */
export const chosenModel = (override: ModelPin | null | undefined, modelPin?: ModelPin): ModelPin | null =>
  override || (modelPin && modelPin !== "auto" ? modelPin : null);

/** Vendors answer under dated names of the model that was asked. */
const bareModelName = (model: string) =>
  modelOfPin(model.trim().toLowerCase()).replace(/(-latest|[-@]\d{4}-?\d{2}-?\d{2})$/, "");

function isSameModel(one: string, other: string): boolean {
  const [first, second] = [bareModelName(one), bareModelName(other)];
  return !first || !second || first === second;
}

export function currentModelLabel(state: {
  turnModelOverride?: ModelPin | null;
  modelPin?: ModelPin;
  lastServedModel?: string | null;
  names?: ReadonlyMap<string, string>;
}): string {
  const chosen = chosenModel(state.turnModelOverride, state.modelPin);
  const served = state.lastServedModel;
  if (!chosen) return "Auto";
  const nameOf = (pin: string) => state.names?.get(pin) ?? pin;
  return served && !isSameModel(chosen, served)
    ? `${nameOf(chosen)} (last reply used ${nameOf(served)})`
    : nameOf(chosen);
}

export function lastServedModel(
  messages: readonly { role: string; model?: string | { id?: string; name?: string } | null }[],
): string | null {
  const model = messages.findLast((message) => message.role === "assistant" && message.model)?.model;
  return typeof model === "string" ? model : (model?.id ?? model?.name ?? null);
}

/** The model that answered, as "vendor:model". */
export function formatAnsweringModel(
  model: string | null | undefined,
  attribution: readonly Attribution[] = [],
): string | null {
  const first = attribution[0];
  const name = model || first?.model;
  if (!name || name === "unknown") return null;
  return first?.vendor && !name.startsWith(`${first.vendor}:`) ? `${first.vendor}:${name}` : name;
}
