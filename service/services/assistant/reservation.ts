/** Holds what a turn is expected to cost in its budgets while it runs, or refuses the turn. */
import { describeCandidate } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createAudit } from "../audit.ts";
import { createBudgets } from "../budgets/budgets.ts";
import { createKeys } from "./keys.ts";
import { findAffordable, listReachable } from "./models.ts";
import { explainBreach } from "./refusals.ts";
import type { TurnPolicies } from "./rules/policies.ts";
import { findUnreadable } from "./steps/candidates.ts";
import type { Route } from "./steps/route.ts";
import type { Turn } from "./types.ts";

interface PlannedTurn {
  readonly turn: Turn;
  readonly screened: { readonly policies: TurnPolicies };
  readonly route: Pick<Route, "expectedUsd" | "expectedTokens">;
}

export function createReservation({ use }: ServiceContext) {
  const [budgets, audit, keys] = [use(createBudgets), use(createAudit), use(createKeys)];

  /** Only in the chat can the user pick another model for the question at once. */
  function findCheaper(turn: Turn, expectedTokens: number, leftUsd: number | null): string | undefined {
    if (turn.purpose !== "chat" || !leftUsd || leftUsd <= 0) return undefined;
    const inputTokens = Math.max(expectedTokens - OUTPUT_TOKENS, 0);
    const able = listReachable(keys.resolve(turn)).filter((candidate) => !findUnreadable(turn, candidate));
    const found = findAffordable(able, inputTokens, leftUsd);
    return found && describeCandidate(found);
  }

  /** The expected cost is held until the returned function is called. */
  return function reserveBudget({
    turn,
    screened,
    route: { expectedUsd, expectedTokens },
  }: PlannedTurn): () => void {
    if (turn.maxCostUsd !== undefined && expectedUsd > turn.maxCostUsd)
      throw refuse(402, "cost_cap_exceeded", "This would cost more than its limit allows.");
    const { accountId, teamId, projectId, privacyMode } = turn;
    screened.policies.checkCost(expectedUsd, () => budgets.readLimits(accountId).spent_today_usd);
    const expense = { accountId, teamId, projectId, expectedUsd, expectedTokens };
    const breach = budgets.check(expense);
    // Not in the ledger, whose blocks count as those of rules. A question to the user is no block yet.
    if (breach && !breach.canConfirm)
      audit.append({ accountId, privacyMode, kind: "model_call", status: "policy-blocked" });
    if (breach && !(breach.canConfirm && turn.isCostConfirmed))
      throw explainBreach(breach, expectedUsd, findCheaper(turn, expectedTokens, breach.leftUsd));
    return budgets.reserve(expense);
  };
}
