/** What a call has used, also when it was cut off before the vendor said so. */
import { WEB_SEARCH_TOKENS } from "#common/usage.ts";
import { thinks } from "./capabilities.ts";
import { estimateTokens, priceTokens, type ReachedModel, type TokenUsage, usageOf } from "./catalogue.ts";

export interface Traffic {
  /** The vendor's, as they stand in a whole reply. */
  readonly counts: Record<string, unknown>;
  /** In characters. A file counts as the text that costs as much. */
  readonly sentLength: number;
  readonly receivedLength: number;
  /** Whether the vendor has searched the web. It counts what it has read there at the answer's end. */
  readonly hasSearched?: boolean;
  /** Whether the vendor has said that its answer ends here. */
  readonly isWhole: boolean;
  /** Whether it was ended on this side after it went out: the vendor charges for what it has read, also before its first word. */
  readonly isStopped?: boolean;
  /** How long the vendor has been at work. */
  readonly workedMs?: number;
}

/** Slow for a model that thinks. Whoever stops it has thoughts to pay for that no count will tell of. */
const THOUGHT_TOKENS_A_SECOND = 30;

/** The vendor's own counts; an estimate where text has arrived and the counts for it have not. */
export function spentOn(
  model: ReachedModel,
  {
    counts,
    sentLength,
    receivedLength,
    hasSearched = false,
    isWhole,
    isStopped = false,
    workedMs = 0,
  }: Traffic,
): TokenUsage {
  const counted = usageOf(model, counts);
  const isThinker = isStopped && sentLength > 0 && thinks(model, false);
  const thoughtTokens = isThinker ? Math.floor(workedMs / 1_000) * THOUGHT_TOKENS_A_SECOND : 0;
  const foundTokens = hasSearched ? WEB_SEARCH_TOKENS : 0;
  const needsEstimate =
    foundTokens > 0 || receivedLength > 0 || thoughtTokens > 0 || (isStopped && counted.inputTokens === 0);
  if (!needsEstimate || (isWhole && counted.outputTokens > 0)) return counted;
  const outputTokens = Math.max(counted.outputTokens, estimateTokens(receivedLength), thoughtTokens);
  if (counted.inputTokens === 0) {
    const inputTokens = estimateTokens(sentLength) + foundTokens;
    return { inputTokens, outputTokens, ...priceTokens(model, inputTokens, outputTokens) };
  }
  // What was read from the vendor's cache costs a tenth, and the vendor has said how much that is. After a long question
  // some models' words cost more, too.
  const inputTokens = counted.inputTokens + foundTokens;
  const whole = priceTokens(model, inputTokens, outputTokens);
  const told = priceTokens(model, counted.inputTokens, counted.outputTokens);
  return {
    ...counted,
    ...whole,
    inputTokens,
    outputTokens,
    costUsd: counted.costUsd + whole.costUsd - told.costUsd,
  };
}
