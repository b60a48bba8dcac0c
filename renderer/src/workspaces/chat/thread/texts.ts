/** The figures under an answer. */
const plain = new Intl.NumberFormat("en-US", { maximumFractionDigits: 1 });
const compact = new Intl.NumberFormat("en-US", { maximumFractionDigits: 1, notation: "compact" });

export function tokensText(tokens: number): string {
  if (!(tokens > 0)) return "0 tokens";
  return `${(tokens >= 10_000 ? compact : plain).format(tokens)} tokens`;
}

export function costText(dollars: number): string {
  if (!(dollars > 0)) return "$0.0000";
  return dollars < 0.0001 ? "<$0.0001" : `$${dollars.toFixed(4)}`;
}

export const latencyText = (milliseconds: number): string =>
  milliseconds ? `${(milliseconds / 1000).toFixed(1)}s` : "Latency unavailable";

export const contextText = ({ enabled, count }: { enabled: boolean; count: number }): string =>
  enabled ? `${count} context sources` : "Raw";
