/** What each model takes besides text, and what it refuses. */

import { isVendorId, type VendorId } from "#common/vendors.ts";
import type { ModelRef, ReachedModel } from "./catalogue.ts";
import type { Capability } from "./vendors.ts";

export const REASONING_EFFORTS = ["low", "medium", "high"] as const;
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number];

/** What is left out is left to the model. */
export interface AnswerSettings {
  readonly temperature?: number | undefined;
  readonly topP?: number | undefined;
  /** Of what the user reads. The model's thoughts come on top. */
  readonly maxTokens?: number | undefined;
  /** Of all that is paid for. */
  readonly maxBilledTokens?: number | undefined;
  readonly reasoning?: ReasoningEffort | undefined;
  /** The vendor may search the web for the answer. */
  readonly webSearch?: boolean | undefined;
}

export type { Capability };

const SAMPLING = ["temperature", "topP"] as const;
const FILES = ["pictures", "pdf"] as const;
const OPEN_MODELS = [[/gpt-oss/, [...SAMPLING, "reasoning"]]] as const;

/**
 * The first row that fits a model's id holds, so the rows of older models stand first: one that came out later can do what
 * the newest known ones can. A model without a row takes text and the sampling settings.
 */
const RULES: Record<VendorId, readonly (readonly [RegExp, readonly Capability[]])[]> = {
  anthropic: [
    [/^claude-\w+-4[-.][0-6]/, [...FILES, "temperature", "webSearch"]],
    [/^claude/, [...FILES, "reasoning", "webSearch"]],
  ],
  openai: [
    [/gpt-oss/, [...SAMPLING, "reasoning"]],
    [/gpt-3/, SAMPLING],
    [/gpt-4/, [...FILES, ...SAMPLING, "webSearch"]],
    [/^/, [...FILES, "reasoning", "webSearch"]],
  ],
  google: [
    [/^gemini-2(?!\d)/, [...FILES, ...SAMPLING, "webSearch"]],
    [/^gemini/, [...FILES, ...SAMPLING, "reasoning", "webSearch"]],
  ],
  mistral: [[/^mistral-(?:small|medium|large)/, ["pictures", ...SAMPLING]]],
  xai: [
    [/^grok-(?:[23](?!\d)|code)/, SAMPLING],
    [/^grok/, ["pictures", ...SAMPLING, "webSearch"]],
  ],
  deepseek: [[/reasoner/, []]],
  perplexity: [[/^/, ["webSearch"]]],
  together: [[/Llama-4/, ["pictures", ...SAMPLING]]],
  azure: [[/^/, ["pictures", ...SAMPLING]]],
  groq: OPEN_MODELS,
  fireworks: OPEN_MODELS,
  cerebras: OPEN_MODELS,
  cohere: [],
  openrouter: [],
  ollama: [],
};

function capabilitiesOf({ vendor, modelId, listed }: ReachedModel): readonly Capability[] {
  if (listed?.capabilities) return listed.capabilities;
  if (listed?.seesPictures !== undefined) {
    const others = capabilitiesOf({ vendor, modelId }).filter((capability) => capability !== "pictures");
    return listed.seesPictures ? [...others, "pictures"] : others;
  }
  const maker = makerOf({ vendor, modelId });
  if (maker.vendor !== vendor) return [...new Set([...capabilitiesOf(maker), "webSearch" as const])];
  return RULES[vendor].find(([pattern]) => pattern.test(maker.modelId))?.[1] ?? SAMPLING;
}

export const supports = (model: ReachedModel, capability: Capability): boolean =>
  capabilitiesOf(model).includes(capability);

/** Perplexity's models always do: it is what they are for. */
export const searchesWeb = (model: ReachedModel, { webSearch = false }: AnswerSettings): boolean =>
  model.vendor === "perplexity" || (webSearch && supports(model, "webSearch"));

/** What the models of one vendor refuse although it is usual in their format. */
type Refused =
  /** Words at which the answer ends. */
  | "stop"
  /** A tool that must be called. */
  | "forcedTool"
  /** An answer whose beginning is given. */
  | "begunAnswer"
  /** An answer in JSON. */
  | "json"
  /** The same of a certain schema. */
  | "schema"
  /** Either, where tools are offered too. */
  | "jsonWithTools"
  /** Any tool, but in OpenAI's newer form. */
  | "toolsInChat"
  | "gif"
  | "webp";

const REFUSED: Partial<Record<VendorId, readonly (readonly [RegExp, readonly Refused[]])[]>> = {
  openai: [
    [/^gpt-(?:[6-9]|\d\d)/, ["stop", "toolsInChat"]],
    [/^(?:gpt-5|o\d)/, ["stop"]],
  ],
  anthropic: [
    [/^claude-\w+-(?:[5-9]|\d\d)(?!\d)/, ["forcedTool", "begunAnswer", "json"]],
    [/^/, ["json"]],
  ],
  google: [[/^/, ["gif"]]],
  mistral: [[/^/, ["begunAnswer"]]],
  deepseek: [[/^/, ["schema"]]],
  perplexity: [[/^/, ["json", "schema"]]],
  cohere: [[/^/, ["jsonWithTools"]]],
  cerebras: [[/^/, ["jsonWithTools"]]],
  groq: [[/^/, ["jsonWithTools"]]],
  xai: [[/^/, ["gif", "webp", "stop"]]],
};

/** The router's models are named "maker/model", OpenAI's trained ones "ft:model:…". They behave as that model does. */
function makerOf({ vendor, modelId }: ModelRef): ModelRef {
  const [maker, routed] = modelId.split("/");
  return vendor === "openrouter" && isVendorId(maker) && routed
    ? { vendor: maker, modelId: routed }
    : { vendor, modelId: modelId.replace(/^ft:/, "") };
}

export function refuses(model: ModelRef, what: Refused): boolean {
  const { vendor, modelId } = makerOf(model);
  return REFUSED[vendor]?.find(([pattern]) => pattern.test(modelId))?.[1].includes(what) ?? false;
}

/** Whether the model reads the file itself: a PDF, or a picture of this kind. */
export function takesFile(model: ReachedModel, { mediaType }: { readonly mediaType: string }): boolean {
  if (mediaType === "application/pdf") return supports(model, "pdf");
  const isRefused = (["gif", "webp"] as const).some(
    (format) => mediaType === `image/${format}` && refuses(model, format),
  );
  return supports(model, "pictures") && !isRefused;
}

/** The others may see, whatever is known of them. */
const BLIND = /gpt-oss|codestral|^(?:command-|deepseek-)(?!.*vision)/i;

/** Whether the model is known to refuse every picture, and with it the conversation in which one stands. */
export function isBlind({ modelId, listed }: ReachedModel): boolean {
  const sees = listed?.capabilities?.includes("pictures") ?? listed?.seesPictures;
  return sees === undefined ? BLIND.test(modelId) : !sees;
}

/** These write at once. All newer models think first, without being asked to. */
const WRITES_AT_ONCE =
  /^(?:gpt-[34]|claude-(?:\d|\w+-4[-.][0-6])|(?:open-)?(?:mi[sx]tral|codestral|devstral|ministral)|command-(?!.*reasoning)|llama|sonar$)/i;

/** Of thoughts and answer together: more than a model thinks at a high effort, and no more than each can write. */
const THOUGHT_TOKENS = 32_000;
const MOST_TOKENS = 40_000;

/** Whether the model thinks before it answers. One on this computer does when it is asked to. */
export function thinks(model: ModelRef, isAsked: boolean): boolean {
  const name = makerOf(model).modelId.split("/").at(-1) ?? "";
  return isAsked || (model.vendor === "ollama" ? /gpt-oss/.test(name) : !WRITES_AT_ONCE.test(name));
}

/** The settings as the model takes them. `limit` is for thoughts and answer together. */
export function settingsFor(model: ReachedModel, settings: AnswerSettings) {
  const taken = <Name extends "temperature" | "topP" | "reasoning">(name: Name) =>
    supports(model, name) ? settings[name] : undefined;
  const effort = taken("reasoning");
  const { maxTokens, maxBilledTokens } = settings;
  const wanted =
    maxTokens && thinks(model, effort !== undefined)
      ? Math.max(maxTokens, Math.min(maxTokens + THOUGHT_TOKENS, MOST_TOKENS))
      : maxTokens;
  const limit = wanted && maxBilledTokens ? Math.min(wanted, maxBilledTokens) : (wanted ?? maxBilledTokens);
  return { temperature: taken("temperature"), topP: taken("topP"), effort, limit };
}

/** English has four characters for a token, and other texts have fewer. */
const MOST_CHARACTERS_PER_TOKEN = 5;

/**
 * Where an answer ends that may only have so many tokens. Room that the model has not used for its thoughts would
 * otherwise make the answer longer than was wished. A model without thoughts keeps to the limit by itself.
 */
export const findMostCharacters = (model: ModelRef, { maxTokens, reasoning }: AnswerSettings): number =>
  maxTokens && thinks(model, reasoning !== undefined)
    ? maxTokens * MOST_CHARACTERS_PER_TOKEN
    : Number.POSITIVE_INFINITY;
