/** What a call used and cost, by the tables that the price package carries. */
import { calcPrice, extractUsage, findProvider } from "@pydantic/genai-prices";
import type { VendorId } from "#common/vendors.ts";
import { at } from "./fields.ts";
import { type ListedModel, VENDORS } from "./vendors.ts";

export interface ModelRef {
  readonly vendor: VendorId;
  readonly modelId: string;
}

/** A model that a connection reaches. */
export interface ReachedModel extends ModelRef {
  /** What its vendor's list says of it. */
  readonly listed?: ListedModel;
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

const providerIdOf = (vendor: VendorId) => (vendor === "xai" ? "x-ai" : vendor);

export function priceOf(vendor: VendorId, modelId: string, usage: Counts) {
  try {
    return calcPrice(usage, modelId, { providerId: providerIdOf(vendor) }) ?? undefined;
  } catch {
    // Counts that contradict each other have no price.
    return undefined;
  }
}

/** False also for a model whose price is not known. */
export const isFree = ({ vendor, modelId }: ModelRef): boolean =>
  priceOf(vendor, modelId, { input_tokens: 1, output_tokens: 1 })?.total_price === 0;

/** US dollars at the model's list price; 0 for a model whose price is not known. */
export function costOf({ vendor, modelId }: ModelRef, inputTokens: number, outputTokens: number): number {
  return (
    priceOf(vendor, modelId, { input_tokens: inputTokens, output_tokens: outputTokens })?.total_price ?? 0
  );
}

/** How much less so many tokens cost because the vendor read them from its own cache. */
export function cacheSavingOf(model: ModelRef, tokens: number): number {
  const counts = { input_tokens: tokens, output_tokens: 0, cache_read_tokens: tokens };
  const cached = priceOf(model.vendor, model.modelId, counts)?.total_price;
  return cached === undefined ? 0 : Math.max(costOf(model, tokens, 0) - cached, 0);
}

/** The vendor whose names look like this one, also for a model that is newer than the tables. */
export function findVendorOf(modelId: string): VendorId | undefined {
  const id = findProvider({ modelId })?.id;
  return (Object.keys(VENDORS) as VendorId[]).find((vendor) => providerIdOf(vendor) === id);
}

/**
 * The vendor's own reader of token counts where the price package has one, else that of OpenAI's protocol. Whoever
 * answers in OpenAI's newer form counts as it does, with the thoughts as a part of the output.
 */
function extractorOf(vendor: VendorId, reply: unknown) {
  const { protocol } = VENDORS[vendor];
  const isNewerForm = protocol !== "anthropic" && at(reply, "usage", "input_tokens") !== undefined;
  if (isNewerForm) return { provider: findProvider({ providerId: "openai" }), flavour: "responses" };
  const own = findProvider({ providerId: providerIdOf(vendor) });
  const flavours = protocol === "openai" || protocol === "azure" ? ["chat", "default"] : ["default"];
  const flavour = flavours.find((name) => own?.extractors?.some(({ api_flavor }) => api_flavor === name));
  return flavour
    ? { provider: own, flavour }
    : { provider: findProvider({ providerId: "openai" }), flavour: "chat" };
}

/** What a vendor's reply says it used, and what that costs. A reply without counts reads as zeros. */
export function usageOf({ vendor, modelId }: ModelRef, reply: unknown): TokenUsage {
  const { provider, flavour } = extractorOf(vendor, reply);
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
