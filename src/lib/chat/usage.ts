/** What an answer has used: its own calls, and those that prepare or check it. */
import type { Usage } from "#common/chat/wire.ts";
import { asRecord } from "#common/normalise.ts";
import { ApiError } from "../api/errors.ts";

/** Vendors bill what they had read and written before the failure. A lost connection tells nothing of it. */
export const usageOfFailure = (failure: unknown): Usage | undefined =>
  failure instanceof ApiError && failure.body.usage ? asRecord(failure.body.usage) : undefined;

export function addUsage(one: Usage | null | undefined, other: Usage): Usage {
  const sum = (figure: "input_tokens" | "output_tokens" | "cost_usd") =>
    (one?.[figure] ?? 0) + (other[figure] ?? 0);
  const [input_tokens, output_tokens, cost_usd] = [
    sum("input_tokens"),
    sum("output_tokens"),
    sum("cost_usd"),
  ];
  const cost_unknown = one?.cost_unknown || other.cost_unknown;
  return {
    ...{ ...one, input_tokens, output_tokens, total_tokens: input_tokens + output_tokens, cost_usd },
    ...(cost_unknown && { cost_unknown }),
  };
}
