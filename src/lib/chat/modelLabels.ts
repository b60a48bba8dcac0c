/** Short texts that describe a model of the catalogue. Null means that there is nothing to show. */
import { formatDecimal, formatPlainUsd, markEstimate } from "#common/figures.ts";
import { createTextFilter } from "#common/foldText.ts";
import type { ModelDescriptor, ModelPricing } from "../preferences/modelFilter.ts";

const CAPABILITY_LABELS = new Map([
  ["vision", "Images"],
  ["tools", "Tools"],
  ["reasoning", "Reasoning"],
  ["web_search", "Web search"],
]);

/**
 * An empty display name also falls back to the id.
 */
export const modelName = (model: ModelDescriptor): string => model.display_name || model.model_id;

export const matchesModelSearch = (model: ModelDescriptor, search: string): boolean =>
  createTextFilter(search)(modelName(model), model.vendor ?? "");

export function priceLabel(pricing: ModelPricing | null | undefined): string | null {
  if (!pricing) return null;
  if (pricing.free) return "Free";
  const { input_per_mtok: input, output_per_mtok: output } = pricing;
  // Both prices must be numbers, so a missing one gives null and not half a label. A price of 0
  // still counts as a number.
  return typeof input === "number" && typeof output === "number"
    ? markEstimate(`${formatPlainUsd(input)}/${formatPlainUsd(output)}`, pricing.is_estimate)
    : null;
}

export function contextLabel(tokens: number | null | undefined): string | null {
  if (!tokens || tokens <= 0) return null;
  // Only whole millions go without a decimal: 2,000,000 asks for 0 places, 1,048,576 for 1.
  if (tokens >= 1_000_000) return `${formatDecimal(tokens / 1_000_000, tokens % 1_000_000 === 0 ? 0 : 1)}M`;
  // Thousands are decimal, not 1024: 131,072 reads "131K".
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}K` : String(tokens);
}

export function latencyLabel(ms: number | null | undefined): string | null {
  // `!(ms > 0)` also turns away NaN, which `ms <= 0` would let through.
  if (typeof ms !== "number" || !(ms > 0)) return null;
  return ms >= 1000 ? `${formatDecimal(ms / 1000)} s` : `${Math.round(ms)} ms`;
}

/**
 * Capabilities without an entry in CAPABILITY_LABELS are left out; the rest keep the order in
 * which they came.
 */
export const capabilityLabels = (capabilities: readonly string[] | null | undefined): string[] =>
  (capabilities ?? []).flatMap((capability) => CAPABILITY_LABELS.get(capability) ?? []);
