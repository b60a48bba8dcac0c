/** The operator's list of people who ask for access. */
import { accessApi } from "#common/api/admin/access.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccessRequests } from "../../../services/auth/accessRequests.ts";

export default defineRoutes(accessApi, ({ use }) => {
  const requests = use(createAccessRequests);
  return {
    "GET /v1/admin/access-requests": () => ({ requests: requests.list() }),
    "POST /v1/admin/access-requests/:email/approve": ({ params }) => {
      requests.approve(params.email);
      return {};
    },
    "DELETE /v1/admin/access-requests/:email": ({ params }) => {
      requests.decline(params.email);
      return {};
    },
  };
});
