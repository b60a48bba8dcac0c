/** What the account's AI mode means for a turn. It counts only where the request leaves the choice to the service. */
import { parseAIPreference } from "#common/preferences.ts";
import { isVendorId, type VendorId } from "#common/vendors.ts";
import { classify } from "./steps/classify.ts";
import type { Turn } from "./types.ts";

/** The one vendor that may answer, in the two "One AI" modes. */
export function findSoleVendor({ preferences, pin, mode, routing }: Turn): VendorId | undefined {
  const chosen = parseAIPreference(preferences.ai_preference);
  const hasOwnChoice = pin || routing?.preferred?.length || (mode !== "auto" && mode !== "single");
  return chosen.mode.startsWith("solo") && !hasOwnChoice && isVendorId(chosen.vendor)
    ? chosen.vendor
    : undefined;
}

/** The mode of an unpinned turn in "auto"; undefined leaves it to the prompt. */
export function findAccountMode(turn: Turn): "single" | "council" | undefined {
  if (findSoleVendor(turn)) return "single";
  return turn.preferences.ai_preference === "multi-manual" ? "council" : undefined;
}

/** For the smart tier: the cheapest model for a quick task, the strongest for a complex one, else none. */
export function pickByComplexity<Model>(turn: Turn, byPrice: readonly Model[]): Model[] {
  if (parseAIPreference(turn.preferences.ai_preference).mode !== "solo-smart") return [];
  const { complexity } = classify(turn).classification;
  return complexity === "quick" ? byPrice.slice(0, 1) : complexity === "complex" ? byPrice.slice(-1) : [];
}
