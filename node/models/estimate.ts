/** What a turn will cost at the most, known before any model is asked. */
import { listCalls } from "#common/chat/modeCalls.ts";
import { contextWindowOf, costOf, estimateTokens } from "../vendors/catalogue.ts";
import { OUTPUT_TOKENS } from "../vendors/readableMessages.ts";
import { type Candidate, modelOf, PANEL_SIZE } from "./askModels.ts";
import type { RunMode } from "./chatModes.ts";

export { estimateTokens, OUTPUT_TOKENS };

interface PlannedTurn {
  readonly mode: RunMode;
  readonly candidates: readonly Candidate[];
  /** Another model reads the answer again, where there is one. */
  readonly isReviewed?: boolean | undefined;
}

/** How often each candidate is asked, in their order. */
export function roundsOf({ mode, candidates, isReviewed }: PlannedTurn): number[] {
  const rounds = listCalls(mode, Math.min(candidates.length, PANEL_SIZE) || 1);
  if (!isReviewed) return rounds;
  const reviewer = Math.min(1, Math.max(candidates.length - 1, 0));
  return candidates.map((_, at) => (rounds[at] ?? 0) + (at === reviewer ? 1 : 0));
}

export const countCalls = (turn: PlannedTurn): number =>
  roundsOf(turn).reduce((sum, calls) => sum + calls, 0);

/** US dollars. */
export function estimateCost(
  turn: PlannedTurn & {
    /** Of everything that is sent along with each question. */
    readonly inputTokens: number;
    readonly maxTokens?: number | undefined;
  },
): number {
  const outputTokens = Math.min(turn.maxTokens ?? OUTPUT_TOKENS, OUTPUT_TOKENS);
  return roundsOf(turn).reduce((total, rounds, at) => {
    const candidate = turn.candidates[at];
    if (!candidate) return total;
    const model = modelOf(candidate);
    // The oldest messages stay out until the model can read the rest.
    const readTokens = Math.min(turn.inputTokens, contextWindowOf(model) ?? turn.inputTokens);
    return total + rounds * costOf(model, readTokens, outputTokens);
  }, 0);
}

/**
 * Whoever may answer in a failed model's place: nobody is asked again before it does, so it costs no more than the limit
 * for a message, or than what its user has agreed to above that.
 */
export const keepWithinLimit = <Standby extends Candidate>(
  fallbacks: readonly Standby[],
  planned: { readonly inputTokens: number; readonly maxTokens?: number | undefined },
  { limitUsd, expectedUsd }: { readonly limitUsd: number | null; readonly expectedUsd: number },
): readonly Standby[] =>
  limitUsd === null
    ? fallbacks
    : fallbacks.filter(
        (one) =>
          estimateCost({ ...planned, mode: "single", candidates: [one], isReviewed: false }) <=
          Math.max(limitUsd, expectedUsd),
      );
