/** What the budgets do to a turn: a tight one shortens the answer, and one that is used up closes somebody else's key. */
import { modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { costOf } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import { findPayingTeam } from "../keys.ts";
import type { KeyedCandidate } from "../models.ts";
import { BE_BRIEF } from "../steps/instructions.ts";
import type { Turn } from "../types.ts";
import type { RoutingFacts } from "./routingFacts.ts";

const CRITICAL_MAX_TOKENS = 512;

/** What a tight budget does to any turn, but for one that costs nothing. */
export function applyBudget(
  { settings: wanted = {}, routing }: Turn,
  { budgetMode }: RoutingFacts,
  asked: readonly KeyedCandidate[],
) {
  const settings = { ...wanted, webSearch: routing?.webSearch };
  const isPaid = asked.some((candidate) => costOf(modelOf(candidate), 1, 1) > 0);
  if (budgetMode !== "critical" || !isPaid) return { settings, instruction: undefined };
  const maxTokens = Math.min(settings.maxTokens ?? CRITICAL_MAX_TOKENS, CRITICAL_MAX_TOKENS);
  return { settings: { ...settings, maxTokens }, instruction: BE_BRIEF, isLimited: true };
}

export function createPayableCandidates({ use }: ServiceContext) {
  const budgets = use(createBudgets);

  /** Whom nobody has picked doesn't answer on somebody else's key whose budget has no room for it. */
  function leaveOutSpentKeys<C extends KeyedCandidate>(
    turn: Turn,
    candidates: readonly C[],
    inputTokens: number,
  ): C[] {
    const { accountId, projectId } = turn;
    return candidates.filter((candidate) => {
      const teamId = findPayingTeam(turn, candidate.connection);
      const expectedUsd = costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS);
      const { source: keySource } = candidate.connection;
      return (
        keySource === "own" || budgets.hasOthersRoom({ accountId, projectId, teamId, keySource, expectedUsd })
      );
    });
  }

  /** The best one stays where no key has room: its refusal says what is in the way. */
  function listPayable<C extends KeyedCandidate>(turn: Turn, ranked: readonly C[], inputTokens: number) {
    const payable = leaveOutSpentKeys(turn, ranked, inputTokens);
    return payable.length > 0 ? payable : ranked.slice(0, 1);
  }

  return { leaveOutSpentKeys, listPayable };
}
