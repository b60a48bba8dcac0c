/** An account's budget rules, and where it stands against them. */
import { budgetRulesApi } from "#common/api/budgets.ts";
import { endOfBudgetPeriod } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { defineRoutes } from "../../../routes.ts";
import { createBudgetRules } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";

/**
 * The standings join the account's own caps with those it shares. A cap that comes from an
 * envelope is shown as the administrator's, any other as the owner's, and rule_id is left out
 * where no rule stands behind the cap. The day it starts anew is worked out from the current time
 * with each request.
 */
export default defineRoutes(budgetRulesApi, ({ now, use }) => {
  const [budgets, rules] = [use(createBudgets), use(createBudgetRules)];
  return {
    "GET /v1/budget/state": ({ account }) => budgets.readState(account.id),
    "GET /v1/finops/budgets": ({ account }) => ({
      rules: rules.list(account.id),
      standings: [...budgets.listStandings(account.id), ...budgets.listSharedStandings(account.id)].map(
        ({ cap, used }) => ({
          name: cap.name,
          ...(cap.ruleId && { rule_id: cap.ruleId }),
          set_by: cap.limit === "envelope" ? "administrator" : "owner",
          metric: cap.metric,
          used,
          quota: cap.quota,
          starts_anew: isoDate(endOfBudgetPeriod(cap.period, now())),
        }),
      ),
    }),
    "POST /v1/finops/budgets": ({ account, body }) => ({ rule: rules.add(account.id, body) }),
    "PUT /v1/finops/budgets/:id": ({ account, params, body }) => {
      // The account's id goes along with the one from the path, which alone does not say whose
      // rule is meant.
      rules.replace(account.id, params.id, body);
      return {};
    },
    "DELETE /v1/finops/budgets/:id": ({ account, params }) => {
      rules.remove(account.id, params.id);
      return {};
    },
  };
});
