/** Ranks packs against the user's private profile. It runs in the browser, because only the browser can read that. */
import type { Pack } from "#common/api/rules.ts";
import type { PrivateProfile } from "../../../../lib/privateProfile/api.ts";

export interface PackAccountContext {
  readonly isChildAccount: boolean;
}

/**
 * The reasons are optional because only scored packs carry them; the popular ones are passed on as
 * they came.
 */
export type RankedPack = Pack & { readonly reasons?: readonly string[] };

/**
 * The order matters as well as the weights: scorePack shows the first two matching reasons from
 * the top.
 */
const PACK_SCORE_WEIGHTS = [
  { field: "profession_tags", weight: 3, reason: "matched your profession" },
  { field: "role", weight: 2, reason: "matched your role" },
  { field: "interests", weight: 1, reason: "matched your interests" },
  { field: "privacy_posture", weight: 2, reason: "matched your privacy preference" },
  { field: "cost_sensitivity", weight: 1, reason: "matched your cost preference" },
] as const;

export const listEligible = (packs: readonly Pack[], { isChildAccount }: PackAccountContext): Pack[] =>
  packs.filter(({ family_child_blocked }) => !(isChildAccount && family_child_blocked));

/**
 * A field counts once, however many tags match it. Wrapping and flattening lets a single value and
 * a list be compared alike. Matches on profession and interests give 3 + 1 = 4.
 */
function scorePack(pack: Pack, profile: PrivateProfile) {
  const matches = PACK_SCORE_WEIGHTS.filter(({ field }) =>
    pack.profile_tags.some((tag) => [profile[field]].flat().includes(tag)),
  );
  return {
    ...pack,
    score: matches.reduce((sum, { weight }) => sum + weight, 0),
    reasons: matches.slice(0, 2).map(({ reason }) => reason),
  };
}

/**
 * Packs with a score of 0 can be recommended too, if fewer than eight score higher. Equal scores
 * keep their incoming order. Of ten eligible packs, eight are recommended and two are left for
 * "popular".
 */
export function recommendPacks(packs: readonly Pack[], profile: PrivateProfile, context: PackAccountContext) {
  const eligible = listEligible(packs, context);
  const recommended = eligible
    .map((pack) => scorePack(pack, profile))
    .sort((a, b) => b.score - a.score)
    .slice(0, 8);
  const others = eligible.filter(({ id }) => !recommended.some((pack) => pack.id === id));
  return { recommended, popular: others.sort((a, b) => b.install_count - a.install_count).slice(0, 4) };
}
