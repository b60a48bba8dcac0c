/** Names, sizes and prices of the models, from the tables that the price package carries. */

import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { vendorOf } from "./chatModels.ts";
import { listLocalModels } from "./localModels.ts";
import { isFree, type ModelRef, priceOf } from "./prices.ts";

export { cacheSavingOf, costOf, findVendorOf, type ModelRef, type TokenUsage, usageOf } from "./prices.ts";

export interface CatalogueModel extends ModelRef {
  readonly displayName: string;
  readonly tier: "fast" | "mid" | "top";
  readonly free: boolean;
  readonly deprecated: boolean;
  readonly contextWindow?: number;
  readonly capabilities: readonly string[];
  /** It answers on this computer, and costs nothing. */
  readonly local?: true;
  /** US dollars. */
  readonly pricing?: { readonly inputPerMillion: number; readonly outputPerMillion: number };
}

/** "gpt 4o mini" and "gemini 2.0 flash" stand so in the tables. */
const tidyName = (name: string) =>
  name.replace(/^gpt[ -]/i, "GPT-").replace(/^[a-z]/, (letter) => letter.toUpperCase());

function describeLocalModel(modelId: string): CatalogueModel {
  const contextWindow = listLocalModels().find((model) => model.modelId === modelId)?.contextWindow;
  return {
    vendor: "ollama",
    modelId,
    displayName: modelId.replace(/:latest$/, ""),
    tier: "fast",
    // "Free" means a shared model of a vendor that may learn from what it is asked.
    free: false,
    local: true,
    deprecated: false,
    ...(contextWindow && { contextWindow }),
    capabilities: ["streaming"],
  };
}

/** Also for a model that the catalogue does not offer. */
export function describeModel({ vendor, modelId }: ModelRef): CatalogueModel {
  if (vendor === "ollama") return describeLocalModel(modelId);
  const price = priceOf(vendor, modelId, { input_tokens: 1, output_tokens: 1 });
  const perMillion = (part: unknown) =>
    typeof part === "number" ? part : ((part as { base?: number } | undefined)?.base ?? 0);
  const inputPerMillion = perMillion(price?.model_price.input_mtok);
  const outputPerMillion = perMillion(price?.model_price.output_mtok);
  const free = isFree({ vendor, modelId });
  const name = price?.model.name ?? modelId.split("/").at(-1) ?? modelId;
  return {
    vendor,
    modelId,
    displayName: tidyName(name),
    tier: outputPerMillion < 2 ? "fast" : outputPerMillion <= 15 ? "mid" : "top",
    free,
    deprecated: price?.model.deprecated === true,
    ...(price?.model.context_window && { contextWindow: price.model.context_window }),
    capabilities: ["streaming"],
    ...(price && !free && { pricing: { inputPerMillion, outputPerMillion } }),
  };
}

let catalogue: readonly CatalogueModel[] | undefined;

/** Those of the vendors, then those on this computer. */
export function listModels(): readonly CatalogueModel[] {
  catalogue ??= KEY_VENDOR_IDS.flatMap((vendor) =>
    vendorOf(vendor).models.map((modelId) => describeModel({ vendor, modelId })),
  );
  const local = listLocalModels();
  return local.length === 0
    ? catalogue
    : [...catalogue, ...local.map(({ modelId }) => describeLocalModel(modelId))];
}

export const findModel = (vendor: string, modelId: string): CatalogueModel | undefined =>
  listModels().find((model) => model.vendor === vendor && model.modelId === modelId);

/** Who answers when only a vendor is chosen. Azure lists no models: its user's deployment answers. */
export const firstModelOf = (vendor: string): string =>
  listModels().find((model) => model.vendor === vendor && !model.deprecated)?.modelId ?? "deployment";

/** Close enough for a figure that is shown as an estimate. */
export const estimateTokens = (characters: number): number => Math.ceil(characters / 4);
