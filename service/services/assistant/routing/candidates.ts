/** Which models a turn would ask by itself, the best first, each with the reason for its place. */

import { dedupeCandidates, modelOf } from "#node/models/askModels.ts";
import { supports } from "#node/vendors/capabilities.ts";
import type { ServiceContext } from "../../../context.ts";
import { createLearning } from "../../ledger/learning.ts";
import { findSoleVendor, pickByComplexity } from "../aiMode.ts";
import { isFree, type KeyedCandidate, listReachable, parsePin, priceLevelOf, reach } from "../models.ts";
import type { Turn } from "../types.ts";
import { canReadAll, findUnreadable, isPrivateEnough } from "./fittingModels.ts";
import type { RoutingFacts } from "./routingFacts.ts";

export interface RankedCandidate extends KeyedCandidate {
  readonly reason: string;
  /** The account names it. */
  readonly isWished?: true;
}

const because = (reason: string, candidates: readonly KeyedCandidate[]): RankedCandidate[] =>
  candidates.map((candidate) => ({ ...candidate, reason }));

/** As the account's preferences name it. */
const pinOf = ({ vendor, model_id }: { vendor: string; model_id: string }) => `${vendor}:${model_id}`;

const isAble = (turn: Turn, candidate: KeyedCandidate): boolean =>
  !turn.routing?.blockedModels?.includes(candidate.modelId) &&
  isPrivateEnough(turn, modelOf(candidate)) &&
  !findUnreadable(turn, candidate);

/** Those of the chosen vendor where "One AI, always" is on. */
function listAllKeys(turn: Turn, { keys }: RoutingFacts) {
  const soleVendor = findSoleVendor(turn);
  return keys.filter(({ vendor }) => !soleVendor || vendor === soleVendor);
}

/** Models on this computer answer unasked only for who has no key, and the operator's key comes last. */
function listUnaskedKeys(allKeys: RoutingFacts["keys"]): RoutingFacts["keys"] {
  const others = allKeys.filter(({ source }) => source !== "shared");
  const withKey = others.filter(({ vendor }) => vendor !== "ollama");
  return [withKey, others, allKeys].find(({ length }) => length > 0) ?? [];
}

export function createCandidates({ use }: ServiceContext) {
  const learning = use(createLearning);

  /** What the request and the account wish for, as pins or vendors, the strongest wish first. */
  function listWishes(turn: Turn, taskClass: string): [reason: string, pins: readonly string[]][] {
    const { accountId, routing, project, preferences } = turn;
    // "One AI, always" promises the same model every time.
    const locked = findSoleVendor(turn) ? undefined : learning.findLockedModel(accountId, taskClass);
    const { default_model, favorite_models = [], favorite_vendors = [] } = preferences;
    return [
      ["preferred for this request", routing?.preferred ?? []],
      ["a preferred vendor of the project", project?.preferred_vendors ?? []],
      ["your default model", default_model ? [pinOf(default_model)] : []],
      ["the model that your ratings have locked in for such tasks", locked ? [locked] : []],
      ["one of your favorite models", favorite_models.map(pinOf)],
      ["one of your favorite vendors", favorite_vendors],
    ];
  }

  return {
    list(turn: Turn, facts: RoutingFacts): RankedCandidate[] {
      const { budgetMode, taskClass } = facts;
      const soleVendor = findSoleVendor(turn);
      const allKeys = listAllKeys(turn, facts);
      const { quality, webSearch } = turn.routing ?? {};
      const offered = listReachable(listUnaskedKeys(allKeys)).filter(
        (candidate) => !isFree(modelOf(candidate)),
      );
      const byPrice = offered.filter(priceLevelOf).sort((a, b) => priceLevelOf(a) - priceLevelOf(b));
      const searching = offered.filter((candidate) => supports(modelOf(candidate), "webSearch"));
      const wished = listWishes(turn, taskClass).flatMap(([reason, pins], at) =>
        because(
          reason,
          pins.flatMap((pin) => reach(parsePin(pin, allKeys), allKeys) ?? []),
        ).map((candidate) => ({
          ...candidate,
          // The request names the vendor of a picked model too.
          ...(at > 0 && { isWished: true as const }),
        })),
      );
      // Whoever has chosen a free model means none that costs, however little.
      const cheapest = [...wished.slice(0, 1).filter((candidate) => isFree(modelOf(candidate))), ...byPrice];
      const ranked = [
        ...because("it can search the web", webSearch ? searching : []),
        ...(budgetMode === "normal" ? [] : wished.filter((candidate) => isFree(modelOf(candidate)))),
        ...because(
          `the cheapest model, as the budget is ${budgetMode}`,
          budgetMode === "normal" ? [] : byPrice,
        ),
        ...because("the cheapest model, as asked", quality === "cheap" ? cheapest : []),
        ...because(
          "the tier of your chosen vendor that fits the task",
          soleVendor ? pickByComplexity(turn, byPrice) : [],
        ),
        ...wished,
        ...because("the strongest model, as asked", quality === "careful" ? [...byPrice].reverse() : []),
        ...because(
          soleVendor ? "your chosen vendor's default" : "the first fitting model of a vendor with a key",
          offered,
        ),
      ];
      const able = dedupeCandidates(ranked).filter((candidate) => isAble(turn, candidate));
      // A question about an earlier picture goes to a model that can see it, where there is one.
      const seeing = able.filter((candidate) => canReadAll(turn.mediaFiles ?? [], candidate));
      return seeing.length > 0 ? seeing : able;
    },

    /** The account's own fallback chain. What replaces a retired model stands in its place. */
    listChain(turn: Turn, facts: RoutingFacts): RankedCandidate[] {
      const keys = listUnaskedKeys(listAllKeys(turn, facts));
      const chain = (turn.preferences.fallback_models ?? []).flatMap(
        (model) => reach(parsePin(pinOf(model), keys), keys) ?? [],
      );
      return because("a model of your fallback chain", chain).filter((candidate) => isAble(turn, candidate));
    },
  };
}
