/** What a call has used, also when it was cut off before the vendor said so. */
import { asRecord } from "#common/normalise.ts";
import { costOf, estimateTokens, type ModelRef, type TokenUsage, usageOf } from "./catalogue.ts";
import { at } from "./requestFormats.ts";

/** Under OpenAI's names. */
const readOllamaCounts = ({ prompt_eval_count, eval_count }: Record<string, unknown>) =>
  eval_count === undefined ? undefined : { prompt_tokens: prompt_eval_count, completion_tokens: eval_count };

/** The counts of OpenAI's newer form under the names of its chat completions. */
export function readResponseCounts(part: Record<string, unknown>): Record<string, unknown> {
  const { usage, model } = asRecord(part.response ?? part);
  if (!usage) return {};
  const { input_tokens, output_tokens, input_tokens_details, output_tokens_details } = asRecord(usage);
  return {
    model,
    usage: {
      prompt_tokens: input_tokens,
      completion_tokens: output_tokens,
      prompt_tokens_details: input_tokens_details,
      completion_tokens_details: output_tokens_details,
    },
  };
}

/** Adds one part of a reply to what is known of the model and the token counts, in the shape of a whole reply. */
export function mergeCounts(
  counts: Record<string, unknown>,
  part: Record<string, unknown>,
): Record<string, unknown> {
  const usage =
    at(part, "message", "usage") ?? part.usage ?? at(part, "delta", "usage") ?? readOllamaCounts(part);
  return {
    ...counts,
    ...part,
    model: part.model ?? at(part, "message", "model") ?? counts.model,
    usage: { ...asRecord(counts.usage), ...asRecord(usage) },
  };
}

export interface Traffic {
  readonly counts: Record<string, unknown>;
  /** In characters. */
  readonly sentLength: number;
  readonly receivedLength: number;
  /** Whether the vendor has said that its answer ends here. */
  readonly isWhole: boolean;
}

/** The vendor's own counts; an estimate where text has arrived and the counts for it have not. */
export function spentOn(
  model: ModelRef,
  { counts, sentLength, receivedLength, isWhole }: Traffic,
): TokenUsage {
  const counted = usageOf(model, counts);
  if (receivedLength === 0 || (isWhole && counted.outputTokens > 0)) return counted;
  const inputTokens = counted.inputTokens || estimateTokens(sentLength);
  const outputTokens = Math.max(counted.outputTokens, estimateTokens(receivedLength));
  return { inputTokens, outputTokens, costUsd: costOf(model, inputTokens, outputTokens) };
}
