/** Whether one model or several answer, which ones do, and who stands in for them. */
import { USUAL_PARTICIPANTS } from "#common/chat/modeCalls.ts";
import { dedupeCandidates, isSameCandidate, modelOf, PANEL_SIZE } from "#node/models/askModels.ts";
import type { RunMode } from "#node/models/chatModes.ts";
import { findAccountMode } from "../aiMode.ts";
import { isFree } from "../models.ts";
import type { Turn } from "../types.ts";
import type { RankedCandidate } from "./candidates.ts";
import type { RoutingFacts } from "./routingFacts.ts";

/** One model answers unless the user asks for several, whatever keys there are. */
export function chooseMode(turn: Turn, { budgetMode }: RoutingFacts, pinned: boolean): RunMode {
  const { mode, routing } = turn;
  if (mode !== "auto") return mode === "ensemble" ? "drift" : mode;
  const staysSingle = pinned || budgetMode !== "normal" || routing?.quality === "cheap";
  return staysSingle ? "single" : (findAccountMode(turn) ?? "single");
}

/** Whether several answers are worth an offer: the question is one for them, and there are models to ask. */
export const isForSeveral = (
  turn: Turn,
  { budgetMode, recommendedMode }: RoutingFacts,
  models: number,
): boolean =>
  turn.purpose === "chat" &&
  turn.mode === "auto" &&
  budgetMode === "normal" &&
  recommendedMode !== "single" &&
  models >= USUAL_PARTICIPANTS;

export function chooseCandidates(
  { preferences }: Turn,
  mode: RunMode,
  [first, ...others]: readonly [RankedCandidate, ...RankedCandidate[]],
) {
  const { count = USUAL_PARTICIPANTS, vendors = [] } = preferences.mode_config?.[mode] ?? {};
  const named = others.filter(({ connection }) => vendors.includes(connection.vendor));
  // Where those vendors have lost their keys, the first model would be the only one.
  const allowed = named.length > 0 ? named : others;
  // Several opinions are worth more from several vendors, unless the user has wished for a model.
  const isSecond = ({ connection, isWished }: RankedCandidate) =>
    !isWished && connection.vendor === first.connection.vendor;
  const seated = [...allowed.filter((candidate) => !isSecond(candidate)), ...allowed.filter(isSecond)];
  return [first, ...seated.slice(0, Math.min(Math.max(count, 2), PANEL_SIZE) - 1)] as const;
}

/**
 * The account's own fallback chain, then one model of each other vendor: what failed at one model of a vendor mostly fails
 * at the next. Whoever has chosen a free model pays for none but those of the chain.
 */
export function chooseFallbacks(
  { pin, preferences, routing }: Turn,
  ranked: readonly [RankedCandidate, ...RankedCandidate[]],
  chain: readonly RankedCandidate[],
): RankedCandidate[] {
  const firstOfEach = ranked.filter(
    ({ connection }, at) => ranked.findIndex((other) => other.connection.vendor === connection.vendor) === at,
  );
  const isChosen = Boolean(pin ?? routing?.preferred?.[0] ?? preferences.default_model);
  const isChosenFree = isChosen && isFree(modelOf(ranked[0]));
  const others = isChosenFree ? [] : firstOfEach;
  return dedupeCandidates([...chain, ...others]).filter(
    (candidate) => !isSameCandidate(candidate, ranked[0]),
  );
}
