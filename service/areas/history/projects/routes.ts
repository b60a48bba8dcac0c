/** Projects, and which of them is active. */

import { projectsApi } from "#common/api/projects.ts";
import { defineRoutes } from "../../../routes.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createProjects } from "../../../services/projects.ts";

export default defineRoutes(projectsApi, ({ use }) => {
  const projects = use(createProjects);
  return {
    "GET /v1/projects": ({ account }) => {
      // Without an active project this is undefined, which equals no project's id, so `is_active`
      // is false throughout.
      const activeId = projects.findActive(account.id)?.id;
      return {
        projects: projects.list(account.id).map((project) => ({
          ...project,
          is_active: project.id === activeId,
          ...projects.describeRights(account.id, project),
        })),
      };
    },
    "POST /v1/projects": ({ account, body }) => ({ project: projects.add({ accountId: account.id }, body) }),
    "PATCH /v1/projects/:id": ({ account, params, body }) => {
      // `admit` checks the account's right and hands over the project, so it has to come before
      // the change. Editing asks for "write", deleting for "manage".
      const project = projects.admit(account.id, params.id, "write");
      projects.update(project, mergeSaved(project, body));
      return {};
    },
    "DELETE /v1/projects/:id": async ({ account, params }) => {
      // Awaited, so the reply is sent once the removal is through, however many tasks the project
      // has.
      await projects.remove(projects.admit(account.id, params.id, "manage"));
      return {};
    },
    "POST /v1/projects/:id/activate": ({ account, params }) => {
      // "read" is enough, because activating records a choice of the account and leaves the
      // project itself as it is.
      projects.activate(account.id, projects.admit(account.id, params.id, "read"));
      return {};
    },
    "POST /v1/projects/deactivate": ({ account }) => {
      projects.deactivate(account.id);
      return {};
    },
  };
});
