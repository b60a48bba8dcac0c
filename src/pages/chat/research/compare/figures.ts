/** The lines of figures under a result. */

import type { ResearchResult } from "#common/chat/research.ts";
import { formatDecimal, formatFixedUsd } from "#common/figures.ts";

/**
 * The unit is chosen before rounding: 850.4 gives "850ms", while 1500 goes on as 1.5 seconds. A
 * missing duration is a dash, so callers that want no part at all check for null first.
 */
export function formatDuration(ms: number | undefined): string {
  if (ms == null) return "—";
  return ms < 1000 ? `${Math.round(ms)}ms` : `${formatDecimal(ms / 1000)}s`;
}

/**
 * Empty when the cost is unknown, so that `joinFigures` drops it; a cost of 0 is still formatted.
 */
export const formatCost = (usd: number | undefined): string => (usd == null ? "" : formatFixedUsd(usd));

export const joinFigures = (...parts: (string | false | undefined)[]): string =>
  parts.filter(Boolean).join(" · ");

/**
 * The null checks let real zeros through, whereas a `models_used` of 0 is dropped. A rate of 0.75
 * with 3 of 4 claims reads "75% claims verified (3/4)".
 */
export const researchStats = ({
  cost,
  latency_ms,
  input_tokens,
  output_tokens,
  meta = {},
}: ResearchResult): string =>
  joinFigures(
    formatCost(cost),
    latency_ms != null && formatDuration(latency_ms),
    input_tokens != null && `${input_tokens}/${output_tokens ?? 0} tokens`,
    Boolean(meta.models_used) && `${meta.models_used} models`,
    meta.verification_rate != null &&
      `${Math.round(meta.verification_rate * 100)}% claims verified (${meta.verified_claims}/${meta.total_claims})`,
  );

export const pipelineStats = ({ total_cost_usd, meta }: ResearchResult): string =>
  joinFigures(
    formatCost(total_cost_usd),
    meta?.total_latency_ms != null && formatDuration(meta.total_latency_ms),
    meta?.stages_total != null && `${meta.stages_ok}/${meta.stages_total} stages ok`,
  );
