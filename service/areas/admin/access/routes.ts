/** What an operator looks after: who gets in, and mails that do not arrive. */
import { accessApi } from "#common/api/admin/access.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccessRequests } from "../../../services/auth/accessRequests.ts";
import { createParentalConsent } from "../../../services/auth/parentalConsent.ts";
import { reportMailFailures } from "../../../services/notifications/mailFailures.ts";

export default defineRoutes(accessApi, ({ use }) => {
  const [requests, parentalConsent] = [use(createAccessRequests), use(createParentalConsent)];
  // Called for its effect alone: the result is not kept, and no route below refers to it.
  use(reportMailFailures);
  return {
    "GET /v1/admin/access-requests": () => ({ requests: requests.list() }),
    "POST /v1/admin/access-requests/:email/approve": ({ params }) => {
      requests.approve(params.email);
      return {};
    },
    "DELETE /v1/admin/access-requests/:email": ({ params }) => {
      // Where this deletes the request's row, the trigger in the tester routes takes the
      // application along, unless the address is invited or has an account.
      requests.decline(params.email);
      return {};
    },
    "DELETE /v1/admin/access-requests": ({ query }) => {
      // Without an address in the path the query's bound decides how many requests go.
      requests.declineUntil(query.until);
      return {};
    },
    "POST /v1/admin/parental-consents": ({ body }) => ({ email: parentalConsent.accept(body.code) }),
  };
});
