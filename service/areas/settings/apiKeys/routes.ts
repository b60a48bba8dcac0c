/** The account's application keys, and an honest answer at the paths for programs that this service lacks. */
import { apiKeysApi } from "#common/api/settings/apiKeys.ts";
import { refuse } from "../../../errors.ts";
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

    "POST /mcp": () => {
      throw refuse(501, "not_implemented", "This service has no endpoints for other AI tools.");
    },
  };
});
