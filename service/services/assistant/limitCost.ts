/** Holds the one answer of a turn to what is left to pay for it, for runs and for a whiteboard's guests. */
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { fitToCost } from "#node/models/fitToCost.ts";
import type { Route } from "./steps/route.ts";

/** The route of a single answer that costs no more than this; undefined where not even a short one can be paid. */
export function limitCost(route: Route, leftUsd: number): Route | undefined {
  const { candidates, fallbacks, expectedTokens, expectedUsd, settings } = route;
  const inputTokens = expectedTokens - OUTPUT_TOKENS;
  const fitting = fitToCost(candidates[0], { fallbacks, inputTokens }, leftUsd);
  if (!fitting) return undefined;
  const { maxBilledTokens, mostUsd } = fitting;
  return {
    ...route,
    expectedUsd: Math.min(expectedUsd, mostUsd),
    held: { expectedUsd: mostUsd, expectedTokens: inputTokens + maxBilledTokens },
    settings: { ...settings, maxBilledTokens },
    fallbacks: fitting.fallbacks,
  };
}
