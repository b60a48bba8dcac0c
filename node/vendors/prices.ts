/** What a call used and cost, by the tables that the price package carries. */
import {
  calcPrice,
  extractUsage,
  findProvider,
  type ModelInfo,
  type PriceCalculation,
  type PriceOptions,
} from "@pydantic/genai-prices";
import { asText } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import { at } from "./fields.ts";
import { findNearestPriced } from "./nearestPrice.ts";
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
  readonly costUsd: number;
  /** Nobody has told the model's price, so the cost is an estimate. */
  readonly isPriceUnknown?: true;
}

type Counts = Record<string, number | undefined>;

const providerIdOf = (vendor: VendorId) => (vendor === "xai" ? "x-ai" : vendor);

interface Price extends Pick<PriceCalculation, "total_price" | "model_price" | "model"> {
  /** Reckoned by the nearest model whose price is known. */
  readonly isEstimate?: true;
}

function calculate(usage: Counts, modelId: string, by: PriceOptions): Price | undefined {
  try {
    return calcPrice(usage, modelId, by) ?? undefined;
  } catch {
    // Counts that contradict each other have no price.
    return undefined;
  }
}

/** By these a model's price is looked up, without any call. */
export const ONE_OF_EACH: Counts = { input_tokens: 1, output_tokens: 1 };

const calculateBy = (
  usage: Counts,
  prices: ModelInfo["prices"],
  model: Omit<ModelInfo, "match" | "prices">,
) =>
  calculate(usage, model.id, {
    provider: {
      ...{ id: "own", name: "", api_pattern: "" },
      models: [{ ...model, prices, match: { equals: model.id } }],
    },
  });

/** The price that the vendor's own list tells. */
function calculateListed({ listed, modelId }: ReachedModel, usage: Counts): Price | undefined {
  if (!listed?.pricing) return undefined;
  const { inputPerMillion, outputPerMillion } = listed.pricing;
  return calculateBy(usage, { input_mtok: inputPerMillion, output_mtok: outputPerMillion }, { id: modelId });
}

/** Searching the tables for a name takes a moment, and a vendor's list has hundreds that they lack. */
const missing = new Set<string>();
const MOST_KEPT = 10_000;

function calculateByTables({ vendor, modelId }: ModelRef, usage: Counts, tier = ""): Price | undefined {
  const name = `${vendor}:${modelId}`;
  if (missing.has(name)) return undefined;
  const by = { providerId: providerIdOf(vendor), priceContext: { service_tier: tier } };
  const price = calculate(usage, modelId, by);
  // Other counts may have no price because they contradict each other.
  if (!price && usage === ONE_OF_EACH) {
    if (missing.size >= MOST_KEPT) missing.clear();
    missing.add(name);
  }
  return price;
}

/**
 * What the tables or the vendor's list say. Undefined for a model that neither knows. `tier` is how fast the vendor says that it
 * has answered: OpenAI takes half for a slow answer, and twice as much for a fast one.
 */
export const knownPriceOf = (model: ReachedModel, usage: Counts, tier?: string): Price | undefined =>
  calculateByTables(model, usage, tier) ?? calculateListed(model, usage);

/** A router's shared models, also those that are newer than the tables. */
const isNamedFree = (modelId: string) => modelId.endsWith(":free") || modelId === "openrouter/free";

/** The price of any model, if need be an estimate. Undefined where nothing costs anything. */
export function priceOf(model: ReachedModel, usage: Counts): Price | undefined {
  const known = knownPriceOf(model, usage);
  if (known || model.vendor === "ollama" || isNamedFree(model.modelId)) return known;
  const nearest = findNearestPriced(model.vendor, model.modelId);
  const price = nearest && calculateBy(usage, nearest.prices, nearest);
  return price && { ...price, isEstimate: true };
}

export const isFree = (model: ReachedModel): boolean =>
  isNamedFree(model.modelId) || knownPriceOf(model, ONE_OF_EACH)?.total_price === 0;

/** False where a cost is an estimate, since neither the tables nor the vendor's list have the model. */
export const isPriceKnown = (model: ReachedModel): boolean =>
  model.vendor === "ollama" || priceOf(model, ONE_OF_EACH)?.isEstimate !== true;

/** US dollars. The tables have no price for these. */
const XAI_SEARCH = 0.005;

const costBy = (price: Price | undefined, apart = 0): Pick<TokenUsage, "costUsd" | "isPriceUnknown"> => ({
  costUsd: (price?.total_price ?? 0) + apart,
  ...(price?.isEstimate && { isPriceUnknown: true }),
});

/** What so many tokens cost, with the word whether that is an estimate. */
export const priceTokens = (model: ReachedModel, inputTokens: number, outputTokens: number) =>
  costBy(priceOf(model, { input_tokens: inputTokens, output_tokens: outputTokens }));

/** US dollars at the model's list price, or at that of the nearest one; 0 for what is free. */
export const costOf = (...asked: Parameters<typeof priceTokens>): number => priceTokens(...asked).costUsd;

/** How much less so many tokens cost because the vendor read them from its own cache. */
export function cacheSavingOf(model: ModelRef, tokens: number): number {
  const counts = { input_tokens: tokens, output_tokens: 0, cache_read_tokens: tokens };
  const cached = priceOf(model, counts)?.total_price;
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

/**
 * What two vendors say that an answer has cost: no table knows which host a router has asked. With the account's own key at
 * that host, the router's charge is its fee alone.
 */
function readCharge(vendor: VendorId, reply: unknown): number | undefined {
  if (vendor !== "openrouter" && vendor !== "perplexity") return undefined;
  const told = at(reply, "usage", "cost");
  const charge = typeof told === "number" ? told : at(told, "total_cost");
  if (typeof charge !== "number") return undefined;
  const upstream =
    at(reply, "usage", "is_byok") && at(reply, "usage", "cost_details", "upstream_inference_cost");
  return charge + (typeof upstream === "number" ? upstream : 0);
}

/**
 * In one call, and more than any model takes. A server of somebody's own could else use up a budget that others share, with a
 * single number.
 */
const [MOST_READ, MOST_WRITTEN] = [10_000_000, 300_000];

/** What a vendor's reply says it used, and what that costs. A reply without counts reads as zeros. */
export function usageOf(model: ReachedModel, reply: unknown): TokenUsage {
  const { vendor } = model;
  const { provider, flavour } = extractorOf(vendor, reply);
  let usage: Counts = {};
  let repliedModel: string | null = null;
  try {
    if (provider) ({ usage, model: repliedModel } = extractUsage(provider, reply, flavour));
  } catch {
    // Nothing counted.
  }
  // xAI counts what it had cached apart for some models. Such counts would have no price, and cost nothing.
  const { input_tokens: read = 0, cache_read_tokens: cached = 0 } = usage;
  if (cached > read) usage = { ...usage, input_tokens: read + cached };
  // Whoever counts in halves, or what no model can take, has counted nothing either.
  if (!Object.values(usage).every((count = 0) => Number.isInteger(count) && count <= MOST_READ)) usage = {};
  if ((usage.output_tokens ?? 0) > MOST_WRITTEN) usage = {};
  const found = at(reply, "searches");
  const searches = typeof found === "number" ? found : 0;
  if (searches > 0) usage = { ...usage, web_searches: searches };
  const charge = readCharge(vendor, reply);
  // Azure's names are its users' own, and the reply has the model's.
  const replied = { vendor, modelId: repliedModel ?? model.modelId };
  const price =
    knownPriceOf(model, usage, asText(at(reply, "service_tier"))) ??
    priceOf(vendor === "azure" || isPriceKnown(replied) ? replied : model, usage);
  return {
    inputTokens: usage.input_tokens ?? 0,
    outputTokens: usage.output_tokens ?? 0,
    ...(usage.cache_read_tokens && { cacheReadTokens: usage.cache_read_tokens }),
    ...(usage.output_reasoning_tokens && { reasoningTokens: usage.output_reasoning_tokens }),
    ...(charge === undefined
      ? costBy(price, vendor === "xai" ? searches * XAI_SEARCH : 0)
      : { costUsd: charge }),
  };
}
