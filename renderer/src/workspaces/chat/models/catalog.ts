/** The account's model catalogue: which models are shown, in which order, and what is said about each. */

import { formatPlainUsd, markEstimate } from "#common/figures.ts";
import { createTextFilter } from "#common/foldText.ts";
import { answersHere } from "#common/residency.ts";
import { vendorLabel } from "#common/vendors.ts";
import type { Result } from "../../../lib/bridge/index.ts";

/**
 * These types are derived from the bridge's answer, so a change to that contract shows up here as
 * a type error.
 */
export type DesktopModelCatalog = Result<"models.list">;
export type CatalogModel = DesktopModelCatalog["models"][number];
export type ModelChoice = DesktopModelCatalog["favorites"][number];

/** The identity of a model, a choice or a selection. */
export const modelKey = ({ vendor, modelId }: { vendor: string; modelId: string }): string =>
  `${vendor}:${modelId}`;

/**
 * Filters first and sorts the new array that filter returns, so the catalogue's own list is never
 * reordered. Deprecated models are dropped even when they are saved.
 */
export function filterModelCatalog(
  models: readonly CatalogModel[],
  {
    query = "",
    vendor = "all",
    favorites = [],
  }: { query?: string; vendor?: string; favorites?: readonly ModelChoice[] } = {},
): CatalogModel[] {
  // Favourites are separate records, not the catalogue's objects, so they are matched by key.
  const saved = new Set(favorites.map(modelKey));
  const isSaved = (model: CatalogModel) => saved.has(modelKey(model));
  const holdsWords = createTextFilter(query);
  // The first difference that is not 0 decides the order: key needed, saved, vendor, name. A saved
  // model that needs a key therefore stands behind an unsaved one that needs none. The saved
  // comparison runs from b to a, because true has to come first.
  return models
    .filter(
      (model) =>
        !model.deprecated &&
        // A vendor's other models, which can be hundreds, are found by their names.
        (!model.further || query.trim() !== "" || isSaved(model)) &&
        (vendor === "all" || (vendor === "saved" ? isSaved(model) : model.vendor === vendor)) &&
        holdsWords(`${model.displayName} ${model.vendor} ${model.modelId}`),
    )
    .sort(
      (a, b) =>
        // Whoever can answer comes first.
        Number(a.needsKey ?? false) - Number(b.needsKey ?? false) ||
        Number(isSaved(b)) - Number(isSaved(a)) ||
        a.vendor.localeCompare(b.vendor) ||
        a.displayName.localeCompare(b.displayName),
    );
}

/**
 * Sorted by id, not by the label shown on the chip.
 */
export const vendorsOf = (models: readonly CatalogModel[]): string[] =>
  [...new Set(models.filter(({ deprecated }) => !deprecated).map(({ vendor }) => vendor))].sort();

/**
 * Whole numbers are written plainly, others in the user's locale with at most two decimals:
 * 1.048576 becomes 1.05 in English.
 */
const trimmed = (value: number): string =>
  Number.isInteger(value) ? String(value) : value.toLocaleString(undefined, { maximumFractionDigits: 2 });

const TIERS: Record<string, string> = { top: "Highest quality", fast: "Fast response" };

/**
 * Several ids may share one label, so the labels have to be made unique after the lookup.
 */
const CAPABILITIES: Record<string, string> = {
  vision: "Vision",
  thinking: "Reasoning",
  reasoning: "Reasoning",
  function_calling: "Tools",
  tool_use: "Tools",
  web_search: "Web search",
  pdf_input: "Documents",
  streaming: "Streaming",
};
const SHOWN_CAPABILITIES = 4;

/**
 * 128,000 gives "128 thousand context" and 2,000,000 gives "2 million context"; a missing or
 * non-finite size is never divided.
 */
function contextText(size: number | undefined): string {
  if (size === undefined || !Number.isFinite(size)) return "Context not published";
  return size >= 1_000_000
    ? `${trimmed(size / 1_000_000)} million context`
    : `${trimmed(size / 1000)} thousand context`;
}

/**
 * The order decides: a model that answers here costs nothing whatever its other fields say, and a
 * free one shows no price even if it has one.
 */
function pricingText({ vendor, free, pricing }: CatalogModel): string {
  if (answersHere(vendor)) return "Costs nothing";
  if (free) return "Free tier";
  if (!pricing) return "Pricing not published";
  const { inputPerMillion, outputPerMillion, isEstimate } = pricing;
  const price = `${formatPlainUsd(inputPerMillion)} in · ${formatPlainUsd(outputPerMillion)} out per million`;
  return markEstimate(price, isEstimate);
}

export function modelTexts(model: CatalogModel) {
  const vendor = vendorLabel(model.vendor);
  // Unknown ids vanish, since flatMap drops the empty array. The hasOwn check keeps an id such as
  // "constructor" from reaching an inherited member.
  const capabilities = model.capabilities.flatMap((id) =>
    Object.hasOwn(CAPABILITIES, id) ? (CAPABILITIES[id] ?? []) : [],
  );
  // Doubles go before the cut: thinking, reasoning, vision, pdf_input and streaming give four
  // labels, while cutting first would leave only three. A tier without an entry reads "Balanced".
  return {
    vendor,
    tier: TIERS[model.tier] ?? "Balanced",
    context: contextText(model.contextWindow),
    pricing: pricingText(model),
    privacy: answersHere(model.vendor) ? "Stays on this device" : `Sent to ${vendor} when used`,
    capabilities: [...new Set(capabilities)].slice(0, SHOWN_CAPABILITIES),
  };
}
