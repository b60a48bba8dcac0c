/** The caps that administrators set on users, teams and projects. */
import { envelopesApi } from "#common/api/budgets.ts";
import { roundUsd } from "#common/figures.ts";
import { defineRoutes } from "../../../routes.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createOperatorsKeys } from "../../../services/budgets/operatorsKeys.ts";

export default defineRoutes(envelopesApi, ({ use }) => {
  const [budgets, envelopes] = [use(createBudgets), use(createEnvelopes)];
  const operatorsKeys = use(createOperatorsKeys);
  return {
    "GET /v1/budget": () =>
      envelopes
        .list()
        .map((envelope) => ({ ...envelope, current_usage_usd: roundUsd(budgets.sumEnvelope(envelope)) })),
    "GET /v1/budget/usual": () => ({ monthly_usd: operatorsKeys.monthlyUsd }),
    "PUT /v1/budget": ({ account, body }) => {
      envelopes.put(body, account.id);
      return {};
    },
    "DELETE /v1/budget/:id": ({ params }) => {
      envelopes.remove(params.id);
      return {};
    },
  };
});
