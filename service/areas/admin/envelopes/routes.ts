/** The caps that administrators set on users, teams and projects. */
import { envelopesApi } from "#common/api/budgets.ts";
import { roundUsd } from "#common/figures.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createAudit } from "../../../services/audit.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";

export default defineRoutes(envelopesApi, ({ use }) => {
  const [accounts, audit] = [use(createAccounts), use(createAudit)];
  const [budgets, envelopes] = [use(createBudgets), use(createEnvelopes)];
  return {
    "GET /v1/budget": () =>
      envelopes
        .list()
        .map((envelope) => ({ ...envelope, current_usage_usd: roundUsd(budgets.sumEnvelope(envelope)) })),
    "PUT /v1/budget": ({ account, body }) => {
      const named = body.scope === "user" ? accounts.find(body.scope_id) : undefined;
      envelopes.put({ ...body, scope_id: named?.id ?? body.scope_id });
      audit.append({ accountId: account.id, kind: "admin_change", action: "budget_envelope.set" });
      return {};
    },
    "DELETE /v1/budget/:id": ({ account, params }) => {
      envelopes.remove(params.id);
      audit.append({ accountId: account.id, kind: "admin_change", action: "budget_envelope.delete" });
      return {};
    },
  };
});
