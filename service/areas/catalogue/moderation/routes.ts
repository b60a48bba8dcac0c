/** The administrators' decision on what was submitted to the marketplace. */
import { moderationApi } from "#common/api/admin/moderation.ts";
import { defineRoutes } from "../../../routes.ts";
import { createSubmissions } from "../marketplace/submissions.ts";

export default defineRoutes(moderationApi, ({ use }) => {
  const submissions = use(createSubmissions);
  return {
    "GET /v1/templates/admin/queue": () => submissions.listQueue(),
    "POST /v1/templates/admin/:slug/approve": ({ params, body }) => {
      submissions.approve(params.slug, body.content_hash);
      return {};
    },
    "POST /v1/templates/admin/:slug/reject": ({ params, body }) => {
      submissions.reject(params.slug, body.reason);
      return {};
    },
  };
});
