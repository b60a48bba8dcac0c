/** What decides a route beside the turn itself: the keys that may answer, the state of the budget, and the kind of task. */
import type { BudgetState } from "#common/api/budgets.ts";
import type { PromptClassification, RecommendedGraph } from "#common/classifier/classifyPrompt.ts";
import type { ServiceContext } from "../../../context.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import { createKeys, type VendorKey } from "../keys.ts";
import { leaveOutBlocked } from "../models.ts";
import { addressNotConfirmed, vendorBlocked } from "../refusals.ts";
import type { Turn } from "../types.ts";

export interface RoutingFacts {
  readonly keys: readonly VendorKey[];
  readonly budgetMode: BudgetState["mode"];
  readonly taskClass: string;
  readonly recommendedMode: RecommendedGraph;
  /** Whether a model on the service's computer would answer, if there were one. */
  readonly offersLocalModels: boolean;
}

export function createRoutingFacts({ use }: ServiceContext) {
  const [keys, budgets] = [use(createKeys), use(createBudgets)];

  return function gatherFacts(
    turn: Turn,
    { task_class, recommended_graph }: PromptClassification,
  ): RoutingFacts {
    const resolved = keys.resolve(turn);
    if (resolved.length === 0 && keys.awaitsConfirmation(turn.accountId)) throw addressNotConfirmed();
    const open = leaveOutBlocked(turn, resolved);
    if (resolved.length > 0 && open.length === 0) throw vendorBlocked();
    return {
      keys: open,
      budgetMode: budgets.readState(turn.accountId).mode,
      taskClass: task_class,
      recommendedMode: recommended_graph,
      offersLocalModels: keys.offersLocalModels,
    };
  };
}
