/** The limits that an account sets on its own spending. */

import { spendLimitsApi } from "#common/api/budgets.ts";
import { defineRoutes } from "../../../routes.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";

export default defineRoutes(spendLimitsApi, ({ use }) => {
  const budgets = use(createBudgets);
  return {
    "GET /v1/account/spend-limits": ({ account }) => budgets.readLimits(account.id),
    "PUT /v1/account/spend-limits": ({ account, body }) => {
      // The body is merged with the limits saved so far, so setLimits gets the merged limits and
      // not the bare body.
      budgets.setLimits(account.id, mergeSaved(budgets.readLimits(account.id), body));
      // Read again, so that the reply shows what is now stored and does not echo the request.
      return budgets.readLimits(account.id);
    },
  };
});
