/** How much a turn is: what its models have to read, and what is paid for beside their answers. */
import { sumBy } from "#common/figures.ts";
import { FREE_MODELS_SEARCH_USD, WEB_SEARCH_TOKENS } from "#common/usage.ts";
import { modelOf } from "#node/models/askModels.ts";
import { fitFiles } from "#node/models/readableFiles.ts";
import { type AnswerSettings, supports } from "#node/vendors/capabilities.ts";
import { contextWindowOf, estimateTokens, type ModelRef } from "#node/vendors/catalogue.ts";
import { countFileTokens, countTokens, readableTokens } from "#node/vendors/readableMessages.ts";
import { isFree, type KeyedCandidate } from "../models.ts";
import type { Retrieved } from "../steps/retrieve.ts";
import type { Turn } from "../types.ts";

/** What the model has to read whatever is left out: so many characters, and the texts of the files. */
export const estimateFixedTokens = (turn: Turn, model: ModelRef, characters: number): number =>
  estimateTokens(fitFiles(model, "", turn.mediaFiles ?? []).content.length + characters);

function countMessageTokens(
  turn: Turn,
  candidates: readonly KeyedCandidate[],
  fixedCharacters: number,
): number {
  const rooms = candidates.map((candidate) => {
    const model = modelOf(candidate);
    const contextWindow = contextWindowOf(model);
    if (!contextWindow) return Number.POSITIVE_INFINITY;
    return (
      readableTokens(contextWindow, turn.settings?.maxTokens) -
      estimateFixedTokens(turn, model, fixedCharacters)
    );
  });
  return Math.max(Math.min(...rooms), 0);
}

/** Perplexity's price for a request has its search in it. */
const countSearchTokens = (asked: readonly KeyedCandidate[], { webSearch }: AnswerSettings): number =>
  webSearch &&
  asked.map(modelOf).some((model) => model.vendor !== "perplexity" && supports(model, "webSearch"))
    ? WEB_SEARCH_TOKENS
    : 0;

/** A router lets its free models search too, and charges for that alone. */
const priceFreeSearches = (asked: readonly KeyedCandidate[], { webSearch }: AnswerSettings): number =>
  webSearch
    ? FREE_MODELS_SEARCH_USD *
      asked.map(modelOf).filter((model) => isFree(model) && supports(model, "webSearch")).length
    : 0;

export function measureTurn(turn: Turn, { system, prompt, messages }: Retrieved) {
  const fixedTokens = countTokens(system) + countTokens(prompt) + countFileTokens(turn.mediaFiles);
  const earlierTokens = sumBy(messages, ({ content }) => countTokens(content));
  /** Earlier messages can be left out; the rest must fit. */
  const fixedCharacters = system.length + prompt.length;
  return {
    fixedCharacters,
    /** With the whole conversation. */
    wholeTokens: fixedTokens + earlierTokens,
    /** For these models: how much of the conversation all of them can read, and what is then paid for each time. */
    fitTo(asked: readonly KeyedCandidate[], settings: AnswerSettings) {
      const messageTokens = countMessageTokens(turn, asked, fixedCharacters);
      const readTokens = fixedTokens + Math.min(earlierTokens, Math.floor(messageTokens));
      return {
        messageTokens,
        inputTokens: readTokens + countSearchTokens(asked, settings),
        searchUsd: priceFreeSearches(asked, settings),
      };
    },
  };
}
