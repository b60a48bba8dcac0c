/** Names, sizes and prices of the models, from the tables that the price package carries. */

import { VENDOR_IDS } from "#common/vendors.ts";
import { vendorOf } from "./chatModels.ts";
import { isFree, type ModelRef, priceOf } from "./prices.ts";

export { costOf, findVendorOf, type ModelRef, type TokenUsage, usageOf } from "./prices.ts";

export interface CatalogueModel extends ModelRef {
  readonly displayName: string;
  readonly tier: "fast" | "mid" | "top";
  readonly free: boolean;
  readonly deprecated: boolean;
  readonly contextWindow?: number;
  readonly capabilities: readonly string[];
  /** US dollars. */
  readonly pricing?: { readonly inputPerMillion: number; readonly outputPerMillion: number };
}

/** "gpt 4o mini" and "gemini 2.0 flash" stand so in the tables. */
const tidyName = (name: string) =>
  name.replace(/^gpt[ -]/i, "GPT-").replace(/^[a-z]/, (letter) => letter.toUpperCase());

/** Also for a model that the catalogue does not offer. */
export function describeModel({ vendor, modelId }: ModelRef): CatalogueModel {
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

export function listModels(): readonly CatalogueModel[] {
  catalogue ??= VENDOR_IDS.flatMap((vendor) =>
    vendorOf(vendor).models.map((modelId) => describeModel({ vendor, modelId })),
  );
  return catalogue;
}

export const findModel = (vendor: string, modelId: string): CatalogueModel | undefined =>
  listModels().find((model) => model.vendor === vendor && model.modelId === modelId);

/** Who answers when only a vendor is chosen. Azure lists no models: its user's deployment answers. */
export const firstModelOf = (vendor: string): string =>
  listModels().find((model) => model.vendor === vendor && !model.deprecated)?.modelId ?? "deployment";

/** Close enough for a figure that is shown as an estimate. */
export const estimateTokens = (characters: number): number => Math.ceil(characters / 4);
