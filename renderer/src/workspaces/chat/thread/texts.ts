/** The figures under an answer. */
import { formatDecimal, formatFixedUsd, markEstimate } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";

export function tokensText(tokens: number): string {
  if (!(tokens > 0)) return "0 tokens";
  // Asked for here and not kept ready: the first formatter of a page takes as long as drawing the whole shell.
  const notation = tokens >= 10_000 ? "compact" : "standard";
  return `${tokens.toLocaleString(undefined, { maximumFractionDigits: 1, notation })} tokens`;
}

export function costText(dollars: number, isUnknown = false): string {
  // Older answers of such models were counted as nothing.
  if (isUnknown && !(dollars > 0)) return "Cost unknown";
  return markEstimate(formatFixedUsd(Math.max(dollars, 0)), isUnknown);
}

export const latencyText = (milliseconds: number): string =>
  milliseconds ? `${formatDecimal(milliseconds / 1000)}s` : "Latency unavailable";

export const contextText = ({ enabled, count }: { enabled: boolean; count: number }): string =>
  enabled ? pluralize(count, "context source") : "Raw";
