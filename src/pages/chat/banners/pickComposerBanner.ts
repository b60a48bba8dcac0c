/** The chat shows at most one banner: the first whose condition holds. */

export interface BannerFacts {
  projectedCostUsd?: number;
  compactDisabled?: boolean;
  budgetMode?: string | null;
  areKeysLocked?: boolean;
  showOnboardingBanner?: boolean;
  hasEndpoints?: boolean;
  conversationOverridesCount?: number;
}

const HIGH_COST_USD = 0.05;

export function pickComposerBanner(facts: BannerFacts) {
  // A missing projection counts as 0, and exactly 0.05 is not yet too much.
  if ((facts.projectedCostUsd ?? 0) > HIGH_COST_USD) return "high-cost-projection";
  if (facts.compactDisabled) return "compact-disabled";
  // A mode that is not known here counts as a warning, too.
  if (facts.budgetMode && facts.budgetMode !== "normal") return "soft-limit";
  if (facts.areKeysLocked) return "keys-locked";
  if (facts.showOnboardingBanner) return facts.hasEndpoints ? "onboarding-repo-import" : "onboarding-add-key";
  // A count of 0 and a missing one both end in null, so no banner is shown.
  return facts.conversationOverridesCount ? "conversation-overrides" : null;
}
