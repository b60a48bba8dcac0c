/** The administrators' decision on what was submitted to the marketplace. */
import { moderationApi } from "#common/api/admin/moderation.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAudit } from "../../../services/audit.ts";
import { createSubmissions } from "../marketplace/submissions.ts";

export default defineRoutes(moderationApi, ({ use }) => {
  const [submissions, audit] = [use(createSubmissions), use(createAudit)];
  return {
    "GET /v1/templates/admin/queue": () => submissions.listQueue(),
    "POST /v1/templates/admin/:slug/approve": ({ account, params }) => {
      submissions.approve(params.slug);
      audit.append({ accountId: account.id, kind: "admin_change", action: "submission.approve" });
      return {};
    },
    "POST /v1/templates/admin/:slug/reject": ({ account, params, body }) => {
      submissions.reject(params.slug, body.reason);
      audit.append({ accountId: account.id, kind: "admin_change", action: "submission.reject" });
      return {};
    },
  };
});
