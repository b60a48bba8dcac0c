/** The programs that act for the account: its API keys, and those that were let in. */
import { apiKeysApi } from "#common/api/settings/apiKeys.ts";
import { defineRoutes } from "../../../routes.ts";
import { createApiKeys } from "../../../services/auth/apiKeys.ts";

export default defineRoutes(apiKeysApi, ({ use }) => {
  const keys = use(createApiKeys);
  return {
    "GET /v1/api-keys": ({ account }) => ({ keys: keys.list(account.id) }),
    "POST /v1/api-keys": ({ account, body }) => keys.create(account.id, body),
    "DELETE /v1/api-keys/:id": ({ account, params }) => {
      keys.revoke(account.id, params.id);
      return {};
    },
  };
});
