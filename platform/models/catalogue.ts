/** Names, sizes and prices of the models, from the tables that the price package carries. */
import { calcPrice, extractUsage, findProvider } from "@pydantic/genai-prices";
import { VENDOR_IDS, type VendorId, vendorOf } from "./vendors.ts";

export interface ModelRef {
  readonly vendor: VendorId;
  readonly modelId: string;
}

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

export interface TokenUsage {
  readonly inputTokens: number;
  readonly outputTokens: number;
  /** The part of the input that the vendor had cached. */
  readonly cacheReadTokens?: number;
  /** The part of the output that the model spent on thinking. */
  readonly reasoningTokens?: number;
  /** 0 for a model whose price is not known. */
  readonly costUsd: number;
}

type Counts = Record<string, number | undefined>;

function priceOf(vendor: VendorId, modelId: string, usage: Counts) {
  try {
    return calcPrice(usage, modelId, { providerId: vendorOf(vendor).prices }) ?? undefined;
  } catch {
    // Counts that contradict each other have no price.
    return undefined;
  }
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
  const free = price !== undefined && inputPerMillion === 0 && outputPerMillion === 0;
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

/** US dollars at the model's list price; 0 for a model whose price is not known. */
export function costOf({ vendor, modelId }: ModelRef, inputTokens: number, outputTokens: number): number {
  return (
    priceOf(vendor, modelId, { input_tokens: inputTokens, output_tokens: outputTokens })?.total_price ?? 0
  );
}

/** The vendor's own reader of token counts where the price package has one, else that of OpenAI's protocol. */
function extractorOf(vendor: VendorId) {
  const { prices, protocol } = vendorOf(vendor);
  const own = findProvider({ providerId: prices });
  const flavours = protocol === "openai" || protocol === "azure" ? ["chat", "default"] : ["default"];
  const flavour = flavours.find((name) => own?.extractors?.some(({ api_flavor }) => api_flavor === name));
  return flavour
    ? { provider: own, flavour }
    : { provider: findProvider({ providerId: "openai" }), flavour: "chat" };
}

/** What a vendor's reply says it used, and what that costs. A reply without counts reads as zeros. */
export function usageOf({ vendor, modelId }: ModelRef, reply: unknown): TokenUsage {
  const { provider, flavour } = extractorOf(vendor);
  let usage: Counts = {};
  let repliedModel: string | null = null;
  try {
    if (provider) ({ usage, model: repliedModel } = extractUsage(provider, reply, flavour));
  } catch {
    // Nothing counted.
  }
  const price = priceOf(vendor, modelId, usage) ?? (repliedModel && priceOf(vendor, repliedModel, usage));
  return {
    inputTokens: usage.input_tokens ?? 0,
    outputTokens: usage.output_tokens ?? 0,
    ...(usage.cache_read_tokens && { cacheReadTokens: usage.cache_read_tokens }),
    ...(usage.output_reasoning_tokens && { reasoningTokens: usage.output_reasoning_tokens }),
    costUsd: price ? price.total_price : 0,
  };
}

/** Close enough for a figure that is shown as an estimate. */
export const estimateTokens = (characters: number): number => Math.ceil(characters / 4);
