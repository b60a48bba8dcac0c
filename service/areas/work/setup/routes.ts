/** The setup page of a project's work, and the public request form. */
import { setupApi } from "#common/api/work/setup.ts";
import { defineRoutes } from "../../../routes.ts";
import { strangerOf } from "../../../sender.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createProjects } from "../../../services/projects.ts";
import { createTrackerConnections, TRACKER_PROVIDERS } from "./connections.ts";
import { createIntakeForms } from "./intakeForms.ts";
import { createWorkflows } from "./workflows.ts";

/**
 * Connects the HTTP routes for request forms, workflows and tracker connections to the services
 * behind them. Routes that name a project first admit the account to it, and pass on the id of the
 * admitted project. Routes that name a single form, workflow or connection pass the account's id
 * along with it instead. The two routes for strangers use no account: the token in this header
 * admits them. The same services also supply the account export.
 */
const TOKEN_HEADER = "x-intake-token";

export default defineRoutes(setupApi, ({ use }) => {
  const [projects, forms] = [use(createProjects), use(createIntakeForms)];
  const [workflows, connections] = [use(createWorkflows), use(createTrackerConnections)];

  // Goes through the same `list` functions as the routes, so neither the token hashes of forms nor
  // the adders of connections are exported.
  use(createAccountExport).add((accountId) => ({
    work_setup: projects.list(accountId).map(({ id }) => ({
      project_id: id,
      forms: forms.list(id),
      workflows: workflows.list(id),
      connections: connections.list(id),
    })),
  }));

  // Listing needs the right to read the project, adding the right to write. `admit` runs while the
  // arguments are evaluated, so a refusal comes before the service is called.
  return {
    "GET /v1/work-management/projects/:projectId/intake-forms": ({ account, params }) => ({
      forms: forms.list(projects.admit(account.id, params.projectId, "read").id),
    }),
    "POST /v1/work-management/projects/:projectId/intake-forms": ({ account, params, body }) =>
      forms.add(projects.admit(account.id, params.projectId, "write").id, body),
    "POST /v1/work-management/intake-forms/:id/rotate": ({ account, params }) =>
      forms.rotate(account.id, params.id),
    "DELETE /v1/work-management/intake-forms/:id": ({ account, params }) => {
      // Turns the form off without deleting it; the rotate route can bring it back.
      forms.revoke(account.id, params.id);
      return {};
    },

    "GET /v1/work-management/intake/:formId": ({ params, c }) => ({
      form: forms.open(params.formId, c.req.header(TOKEN_HEADER)),
    }),
    "POST /v1/work-management/intake/:formId": ({ params, body, c }) => {
      // The stranger is whom the rate limits count. The key lets a repeated request be recognised
      // as the same one.
      const sender = { stranger: strangerOf(c), key: c.req.header("idempotency-key") };
      forms.submit(params.formId, c.req.header(TOKEN_HEADER), body.values, sender);
      // A repeated request gets this answer too, although it adds no second task.
      return c.json({}, 201);
    },

    "GET /v1/work-management/projects/:projectId/workflows": ({ account, params }) => ({
      workflows: workflows.list(projects.admit(account.id, params.projectId, "read").id),
    }),
    "POST /v1/work-management/projects/:projectId/workflows": ({ account, params, body }) => ({
      workflow: workflows.add(projects.admit(account.id, params.projectId, "write").id, body),
    }),
    "POST /v1/work-management/workflows/:id/publish": ({ account, params }) => {
      workflows.publish(account.id, params.id);
      return {};
    },
    "POST /v1/work-management/workflows/:id/instantiate": ({ account, params }) => ({
      items: workflows.instantiate(account.id, params.id),
    }),

    "GET /v1/work-management/connectors/providers": () => ({ providers: TRACKER_PROVIDERS }),
    "GET /v1/work-management/projects/:projectId/connections": ({ account, params }) => ({
      connections: connections.list(projects.admit(account.id, params.projectId, "read").id),
    }),
    "POST /v1/work-management/projects/:projectId/connections": ({ account, params, body }) => ({
      connection: connections.add(account.id, projects.admit(account.id, params.projectId, "write").id, body),
    }),
    "DELETE /v1/work-management/connections/:id": ({ account, params }) => {
      // Unlike a form, a connection is really removed. The tasks it imported are not touched here.
      connections.remove(account.id, params.id);
      return {};
    },
    "POST /v1/work-management/connections/:id/sync": ({ account, params }) =>
      connections.sync(account.id, params.id),
  };
});
