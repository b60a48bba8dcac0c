/** Holds one answer to what is left to pay for it: to so many tokens, and to models that keep within it. */
import { costOf } from "../vendors/catalogue.ts";
import { type Candidate, modelOf } from "./askModels.ts";

/** Below this an answer would only be cut off. */
const MIN_OUTPUT_TOKENS = 256;
/** The thoughts and the answer of one question, as far as the money pays for them. */
export const MAX_OUTPUT_TOKENS = 32_000;

/** Undefined where not even a short answer can be paid. */
export function fitToCost<Standby extends Candidate>(
  candidate: Candidate,
  { fallbacks, inputTokens }: { readonly fallbacks: readonly Standby[]; readonly inputTokens: number },
  leftUsd: number,
) {
  const priceOf = (one: Candidate, outputTokens: number) => costOf(modelOf(one), inputTokens, outputTokens);
  let maxBilledTokens = MAX_OUTPUT_TOKENS;
  while (maxBilledTokens >= MIN_OUTPUT_TOKENS && priceOf(candidate, maxBilledTokens) > leftUsd)
    maxBilledTokens = Math.floor(maxBilledTokens * 0.9);
  if (maxBilledTokens < MIN_OUTPUT_TOKENS) return undefined;
  return {
    maxBilledTokens,
    mostUsd: priceOf(candidate, maxBilledTokens),
    fallbacks: fallbacks.filter((one) => priceOf(one, maxBilledTokens) <= leftUsd),
  };
}
