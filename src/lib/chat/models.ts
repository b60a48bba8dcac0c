/** How a choice of model is written, and the order of the vendors in the pickers. */

import type { Attribution, ModelPin } from "#common/chat/wire.ts";
import { type VendorId, vendorLabel } from "#common/vendors.ts";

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

/** The pin that stands for a vendor when only the vendor is chosen. */
export const DEFAULT_MODEL_BY_VENDOR: ReadonlyMap<string, ModelPin> = new Map([
  ["anthropic", "anthropic:claude-opus-4-7"],
  ["openai", "openai:gpt-4o"],
  ["google", "google:gemini-2.5-pro"],
  ["deepseek", "deepseek:deepseek-chat"],
  ["openrouter", FREE_ROUTER_MODEL],
]);

export const VERIFY_DEFAULT_MODELS: readonly ModelPin[] = [
  "anthropic:claude-opus-4-7",
  "openai:gpt-4o",
  "google:gemini-2.5-pro",
];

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

export function vendorOfPin(pin: ModelPin | null | undefined): string | null {
  const colon = pin?.indexOf(":") ?? -1;
  return pin && colon > 0 ? pin.slice(0, colon) : null;
}

/** The pin without its vendor; the model id may hold colons of its own. */
export const modelOfPin = (pin: ModelPin): string => pin.slice(pin.indexOf(":") + 1);

export const isFreeModel = (pin: ModelPin | null | undefined): boolean =>
  pin === FREE_ROUTER_MODEL || Boolean(pin?.endsWith(":free"));

/** False while the pin is only a default, which follows the vendor keys. */
export const isModelPinExplicit = (prefs: { modelPin?: unknown; modelPinExplicit?: unknown }): boolean =>
  Boolean(prefs.modelPinExplicit) ||
  (Boolean(prefs.modelPin) && prefs.modelPin !== "auto" && prefs.modelPin !== FREE_ROUTER_MODEL);

export function computeDefaultModelPin(vendorKeys: Record<string, unknown>): ModelPin {
  const pins = Object.keys(vendorKeys)
    .sort()
    .map((vendor) => DEFAULT_MODEL_BY_VENDOR.get(vendor));
  return pins.find(Boolean) ?? FREE_ROUTER_MODEL;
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
}): string {
  const chosen = chosenModel(state.turnModelOverride, state.modelPin);
  const served = state.lastServedModel;
  if (!chosen) return "Auto";
  return served && !isSameModel(chosen, served) ? `${chosen} (last reply used ${served})` : chosen;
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
