/** What routing has learned about the account. Nothing is sampled here, so there are no evaluation datasets. */
import { learningApi } from "#common/api/settings/learning.ts";
import { defineRoutes } from "../../../routes.ts";
import { createLearning } from "../../../services/ledger/learning.ts";

export default defineRoutes(learningApi, ({ use }) => {
  const learning = use(createLearning);
  return {
    "GET /v1/telemetry/bandit-state": ({ account }) => ({ states: learning.listStates(account.id) }),
    "DELETE /v1/telemetry/bandit-state/:taskClass": ({ account, params }) => {
      learning.forget(account.id, params.taskClass);
      return {};
    },
    "DELETE /v1/telemetry/crowd-wisdom": ({ account }) => {
      learning.forget(account.id);
      return {};
    },

    "GET /v1/eval-datasets": () => [],
    "DELETE /v1/eval-datasets/consent": () => ({}),
  };
});
