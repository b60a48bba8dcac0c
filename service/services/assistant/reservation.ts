/** Holds what a turn is expected to cost in its budgets while it runs, or refuses the turn. */
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createAudit } from "../audit.ts";
import { createBudgets } from "../budgets/budgets.ts";
import { explainBreach } from "./refusals.ts";
import type { TurnPolicies } from "./rules/policies.ts";
import type { Route } from "./steps/route.ts";
import type { Turn } from "./types.ts";

interface PlannedTurn {
  readonly turn: Turn;
  readonly screened: { readonly policies: TurnPolicies };
  readonly route: Pick<Route, "expectedUsd" | "expectedTokens">;
}

export function createReservation({ use }: ServiceContext) {
  const [budgets, audit] = [use(createBudgets), use(createAudit)];

  /** The expected cost is held until the returned function is called. */
  return function reserveBudget({
    turn,
    screened,
    route: { expectedUsd, expectedTokens },
  }: PlannedTurn): () => void {
    if (turn.maxCostUsd !== undefined && expectedUsd > turn.maxCostUsd)
      throw refuse(402, "cost_cap_exceeded", "This would cost more than its limit allows.");
    screened.policies.checkCost(expectedUsd);
    const { accountId, teamId, projectId, privacyMode } = turn;
    const expense = { accountId, teamId, projectId, expectedUsd, expectedTokens };
    const breach = budgets.check(expense);
    // Not in the ledger, whose blocks count as those of rules. A question to the user is no block yet.
    if (breach && !breach.canConfirm)
      audit.append({ accountId, privacyMode, kind: "model_call", status: "policy-blocked" });
    if (breach && !(breach.canConfirm && turn.isCostConfirmed)) throw explainBreach(breach, expectedUsd);
    return budgets.reserve(expense);
  };
}
