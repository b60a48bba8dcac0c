/** What a call has used, also when it was cut off before the vendor said so. */
import { estimateTokens, priceTokens, type ReachedModel, type TokenUsage, usageOf } from "./catalogue.ts";

export interface Traffic {
  /** The vendor's, as they stand in a whole reply. */
  readonly counts: Record<string, unknown>;
  /** In characters. */
  readonly sentLength: number;
  readonly receivedLength: number;
  /** Whether the vendor has said that its answer ends here. */
  readonly isWhole: boolean;
  /** Whether the user has stopped it after it went out: the vendor charges for what it has read, also before its first word. */
  readonly isStopped?: boolean;
}

/** The vendor's own counts; an estimate where text has arrived and the counts for it have not. */
export function spentOn(
  model: ReachedModel,
  { counts, sentLength, receivedLength, isWhole, isStopped = false }: Traffic,
): TokenUsage {
  const counted = usageOf(model, counts);
  const needsEstimate = receivedLength > 0 || (isStopped && counted.inputTokens === 0);
  if (!needsEstimate || (isWhole && counted.outputTokens > 0)) return counted;
  const outputTokens = Math.max(counted.outputTokens, estimateTokens(receivedLength));
  if (counted.inputTokens === 0) {
    const inputTokens = estimateTokens(sentLength);
    return { inputTokens, outputTokens, ...priceTokens(model, inputTokens, outputTokens) };
  }
  // What was read from the vendor's cache costs a tenth, and the vendor has said how much that is. After a long question
  // some models' words cost more, too.
  const whole = priceTokens(model, counted.inputTokens, outputTokens);
  const told = priceTokens(model, counted.inputTokens, counted.outputTokens);
  return { ...counted, ...whole, outputTokens, costUsd: counted.costUsd + whole.costUsd - told.costUsd };
}
