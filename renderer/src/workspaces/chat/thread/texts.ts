/** The figures under an answer. */
import { formatFixedUsd } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";

export function tokensText(tokens: number): string {
  if (!(tokens > 0)) return "0 tokens";
  // Asked for here and not kept ready: the first formatter of a page takes as long as drawing the whole shell.
  const notation = tokens >= 10_000 ? "compact" : "standard";
  return `${tokens.toLocaleString("en-US", { maximumFractionDigits: 1, notation })} tokens`;
}

export function costText(dollars: number, isUnknown = false): string {
  if (isUnknown) return dollars > 0 ? `More than ${costText(dollars).replace("<", "")}` : "Cost unknown";
  if (!(dollars > 0)) return "$0.0000";
  return dollars < 0.0001 ? "<$0.0001" : formatFixedUsd(dollars);
}

export const latencyText = (milliseconds: number): string =>
  milliseconds ? `${(milliseconds / 1000).toFixed(1)}s` : "Latency unavailable";

export const contextText = ({ enabled, count }: { enabled: boolean; count: number }): string =>
  enabled ? pluralize(count, "context source") : "Raw";
