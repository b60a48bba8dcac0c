/** Which models the pickers offer, given the vendor keys in this browser. */
import { getVendorKeys } from "../vault/vendorKeys.ts";

/** US dollars for a million tokens. */
export interface ModelPricing {
  input_per_mtok?: number | null;
  output_per_mtok?: number | null;
  free?: boolean;
  /** Nobody has told the model's price. It is that of the nearest one. */
  is_estimate?: boolean;
}

export interface NumberOption {
  supported?: boolean;
  min?: number;
  max?: number;
  step?: number;
  default?: number;
  note?: string;
}

/** What can be set for a model, and what it takes. */
export interface ModelOptions {
  temperature?: NumberOption;
  top_p?: NumberOption;
  max_output_tokens?: NumberOption;
  reasoning?: { supported?: boolean; values?: string[]; default?: string };
  vision?: { supported?: boolean };
  tools?: { supported?: boolean };
  web_search?: { supported?: boolean };
  pdf_input?: { supported?: boolean };
}

export interface ModelDescriptor {
  vendor: string;
  model_id: string;
  display_name?: string;
  label?: string;
  free?: boolean;
  keyless_allowed?: boolean;
  secondary?: boolean;
  /** The account lets its vendor, or whoever made it, answer nothing. */
  blocked?: boolean;
  byok_only?: boolean;
  deprecated?: boolean;
  tier?: string;
  capabilities?: string[];
  context_window?: number | null;
  latency_ms?: number | null;
  pricing?: ModelPricing | null;
  options?: ModelOptions;
  [field: string]: unknown;
}

const ROUTER = "openrouter";

/** What a picker offers when nothing else can be used. */
export const FREE_AUTO_MODEL: ModelDescriptor = {
  vendor: ROUTER,
  model_id: "openrouter/free",
  display_name: "Free (auto)",
  free: true,
};

export function getKeyedVendors(): Set<string> {
  try {
    const keys = Object.entries(getVendorKeys());
    return new Set(keys.filter(([, entry]) => entry.api_key).map(([vendor]) => vendor));
  } catch {
    return new Set();
  }
}

/** Without those that would be refused. */
const listOf = (models: readonly ModelDescriptor[] | null | undefined) =>
  Array.isArray(models) ? (models as ModelDescriptor[]).filter(({ blocked }) => !blocked) : [];

export function filterAvailableModels(
  models: readonly ModelDescriptor[] | null | undefined,
  keyedVendors: ReadonlySet<string> = getKeyedVendors(),
): ModelDescriptor[] {
  const all = listOf(models);
  if (keyedVendors.size === 0) {
    const keyless = all.filter((model) => model.keyless_allowed);
    return keyless.length > 0 ? keyless : [FREE_AUTO_MODEL];
  }
  const isSharedFree = (model: ModelDescriptor) =>
    model.vendor === FREE_AUTO_MODEL.vendor && model.model_id === FREE_AUTO_MODEL.model_id;
  return all.filter(
    (model) => model.keyless_allowed || (keyedVendors.has(model.vendor) && !isSharedFree(model)),
  );
}

export const getSecondaryRouterModels = (models: readonly ModelDescriptor[]): ModelDescriptor[] =>
  listOf(models).filter((model) => model.vendor === ROUTER && model.secondary && model.byok_only);
