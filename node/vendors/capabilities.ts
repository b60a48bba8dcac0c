/** What each model takes besides text, and the settings of an answer under each vendor's names. */

import { isVendorId, type VendorId } from "#common/vendors.ts";
import type { ModelRef } from "./catalogue.ts";
import { contextLengthFor, listLocalModels, type SentSize } from "./localModels.ts";
import { type Capability, protocolOf } from "./vendors.ts";

export const REASONING_EFFORTS = ["low", "medium", "high"] as const;
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number];

/** What is left out is left to the model. */
export interface AnswerSettings {
  readonly temperature?: number | undefined;
  readonly topP?: number | undefined;
  readonly maxTokens?: number | undefined;
  readonly reasoning?: ReasoningEffort | undefined;
  /** The vendor may search the web for the answer. */
  readonly webSearch?: boolean | undefined;
}

export type { Capability };

const SAMPLING = ["temperature", "topP"] as const;
const FILES = ["pictures", "pdf"] as const;
const OPEN_MODELS = [[/gpt-oss/, [...SAMPLING, "reasoning"]]] as const;

/** The first row that fits a model's id holds. A model without a row takes text and the sampling settings. */
const RULES: Partial<Record<VendorId, readonly (readonly [RegExp, readonly Capability[]])[]>> = {
  anthropic: [
    [/^claude-\w+-4[-.][0-6]/, [...FILES, "temperature", "webSearch"]],
    [/^claude/, [...FILES, "reasoning", "webSearch"]],
  ],
  openai: [
    [/^(?:gpt-[5-9]|o\d)/, [...FILES, "reasoning", "webSearch"]],
    [/^gpt-4/, [...FILES, ...SAMPLING, "webSearch"]],
  ],
  google: [
    [/^gemini-2/, [...FILES, ...SAMPLING, "webSearch"]],
    [/^gemini/, [...FILES, ...SAMPLING, "reasoning", "webSearch"]],
  ],
  mistral: [[/^mistral-(?:small|medium|large)/, ["pictures", ...SAMPLING]]],
  xai: [[/^grok-4/, ["pictures", ...SAMPLING, "webSearch"]]],
  deepseek: [[/reasoner/, []]],
  perplexity: [[/^/, ["webSearch"]]],
  together: [[/Llama-4/, ["pictures", ...SAMPLING]]],
  azure: [[/^/, ["pictures", ...SAMPLING]]],
  groq: OPEN_MODELS,
  fireworks: OPEN_MODELS,
  cerebras: OPEN_MODELS,
};

function capabilitiesOf({ vendor, modelId }: ModelRef): readonly Capability[] {
  if (vendor === "ollama")
    return listLocalModels().find((model) => model.modelId === modelId)?.capabilities ?? SAMPLING;
  // The router's models are named "maker/model", and take what they take at their maker.
  const [maker, routed] = modelId.split("/");
  if (vendor === "openrouter" && isVendorId(maker) && routed)
    return [...new Set([...capabilitiesOf({ vendor: maker, modelId: routed }), "webSearch" as const])];
  return RULES[vendor]?.find(([pattern]) => pattern.test(modelId))?.[1] ?? SAMPLING;
}

export const supports = (model: ModelRef, capability: Capability): boolean =>
  capabilitiesOf(model).includes(capability);

/** Perplexity's models always do: it is what they are for. */
export const searchesWeb = (model: ModelRef, { webSearch = false }: AnswerSettings): boolean =>
  model.vendor === "perplexity" || (webSearch && supports(model, "webSearch"));

const NOTHING_SENT: SentSize = { characters: 0, pictures: 0 };

/** The fields that carry the settings in a request to this model. What it cannot take is left out. */
export function settingsBody(model: ModelRef, settings: AnswerSettings, sent = NOTHING_SENT): object {
  const taken = <Name extends "temperature" | "topP" | "reasoning">(name: Name) =>
    supports(model, name) ? settings[name] : undefined;
  const [temperature, topP, effort] = [taken("temperature"), taken("topP"), taken("reasoning")];
  const { maxTokens } = settings;
  const protocol = protocolOf(model.vendor, searchesWeb(model, settings));

  if (protocol === "anthropic")
    return {
      temperature: temperature && Math.min(temperature, 1),
      ...(maxTokens && { max_tokens: maxTokens }),
      ...(effort && { thinking: { type: "adaptive" }, output_config: { effort } }),
    };
  if (protocol === "google") {
    const thinkingConfig = effort && { thinkingLevel: effort };
    return { generationConfig: { temperature, topP, maxOutputTokens: maxTokens, thinkingConfig } };
  }
  if (protocol === "responses")
    return {
      temperature,
      top_p: topP,
      max_output_tokens: maxTokens,
      ...(effort && { reasoning: { effort } }),
    };
  if (protocol === "ollama")
    return {
      ...(supports(model, "reasoning") && { think: effort !== undefined }),
      options: {
        temperature,
        top_p: topP,
        num_predict: maxTokens,
        num_ctx: contextLengthFor(model.modelId, { ...sent, maxTokens }),
      },
    };
  if (protocol === "cohere") return { temperature, p: topP && Math.min(topP, 0.99), max_tokens: maxTokens };
  const limit = protocol === "azure" || model.vendor === "openai" ? "max_completion_tokens" : "max_tokens";
  return {
    temperature,
    top_p: topP,
    [limit]: maxTokens,
    ...(effort && (model.vendor === "openrouter" ? { reasoning: { effort } } : { reasoning_effort: effort })),
  };
}
