/** What an operator looks after: who asks for access, and mails that do not arrive. */
import { accessApi } from "#common/api/admin/access.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccessRequests } from "../../../services/auth/accessRequests.ts";
import { reportMailFailures } from "../../../services/notifications/mailFailures.ts";

export default defineRoutes(accessApi, ({ use }) => {
  const requests = use(createAccessRequests);
  use(reportMailFailures);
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
