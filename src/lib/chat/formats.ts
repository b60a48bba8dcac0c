/** How the composer writes tokens, money and the origin of a pattern. */

import type { InjectionEstimate } from "#common/chat/wire.ts";
import { formatDecimal, formatFixedUsd } from "#common/figures.ts";

export function compactTokens(count: number | null | undefined): string {
  const tokens = count ?? 0;
  // The size is compared unsigned, so negative counts are shortened too. The unit is chosen before
  // rounding: 999.6 stays below 1000 and reads "1000", not in "k".
  if (Math.abs(tokens) >= 1_000_000) return `${formatDecimal(tokens / 1_000_000)}M`;
  return Math.abs(tokens) >= 1000 ? `${formatDecimal(tokens / 1000)}k` : String(Math.round(tokens));
}

export const meterCost = (usd: number): string => formatFixedUsd(usd, Math.abs(usd) < 0.01 ? 4 : 3);

/**
 * Each name with `_tokens` added must be a field of InjectionEstimate; the tooltip follows this
 * order.
 */
const INJECTED_PARTS = ["memory", "persona", "goals", "family", "primitives", "other"] as const;

export function injectedTokensTooltip(breakdown: InjectionEstimate): string {
  const parts = INJECTED_PARTS.flatMap((part) => {
    const tokens = breakdown[`${part}_tokens`] ?? 0;
    // flatMap drops the empty array, so a part without tokens leaves no stray separator.
    return tokens > 0 ? `${part} ${compactTokens(tokens)}` : [];
  });
  return `Injected by the engine: ${parts.join(" · ")}`;
}

export function piiSourceLabel(source: string | null | undefined): string {
  if (!source || source === "built-in") return "Built-in";
  if (source === "custom") return "Custom";
  // "pack:legal" reads "Pack: legal"; an unknown source is shown as it stands.
  return source.startsWith("pack:") ? `Pack: ${source.slice("pack:".length)}` : source;
}
