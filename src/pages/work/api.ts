/** Every request of the agents, routines and project work pages. */
import type { AgentChange, AgentRun, AgentsOverview, agentsApi, Decision } from "#common/api/work/agents.ts";
import type { FeedbackSignal, routinesApi } from "#common/api/work/routines.ts";
import type { IntakeForm, NewConnection, NewForm, NewWorkflow, setupApi } from "#common/api/work/setup.ts";
import type {
  ExecutionPolicy,
  ItemChange,
  tasksApi,
  WorkMilestone,
  WorkView,
} from "#common/api/work/tasks.ts";
import { createRequestKeys } from "#common/unansweredRequests.ts";
import { MAX_PLANNED_ITEMS, type WorkPriority } from "#common/work.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { ApiError, unreachable } from "../../lib/api/errors.ts";
import { browserTimeZone } from "../../lib/format.ts";
import { randomId } from "../../lib/randomId.ts";
import { withOwnKeys } from "../../lib/vault/ownKeys.ts";

/**
 * Typed by the four route tables together. Its `path` builds an address without sending anything,
 * for the stream and for the requests below that use `fetch` themselves.
 */
const call = clientFor<typeof routinesApi & typeof agentsApi & typeof tasksApi & typeof setupApi>();
/**
 * The same routes, sent through `withOwnKeys`. Runs, quotes, decisions on approvals and the
 * agents' overview go this way; the rest, stops included, uses `call`.
 */
const callModel = withOwnKeys(call);
/**
 * The check happens at run time, so null or an object in place of the list also becomes an empty
 * list, and the pages can map over it without a test. A real list is handed on as it is, not
 * copied.
 */
const listOf = <T>(list: readonly T[] | undefined): T[] => (Array.isArray(list) ? list : []);
/**
 * In this helper and the two below, the key has to match the placeholder in the route: ":id" here,
 * ":projectId" and ":itemId" there.
 */
const byId = (id: string) => ({ params: { id } });
const inProject = (projectId: string) => ({ params: { projectId } });
const ofItem = (itemId: string) => ({ params: { itemId } });

/**
 * Stands outside the object so that `moveToService` can use it without `this`, and still works
 * when it is passed around alone.
 */
const readYaml = async (id: string) => (await call("GET /v1/routines/:id/source", byId(id))).yaml;

export const routineRequests = {
  list: async () => listOf((await call("GET /v1/routines")).routines),
  // Each direction has a route of its own, and neither sends a body.
  setEnabled: (id: string, enabled: boolean) =>
    call(enabled ? "PATCH /v1/routines/:id/enable" : "PATCH /v1/routines/:id/disable", byId(id)),
  // Starts a run and so goes through `callModel`, while `stop` next to it does not.
  runNow: (id: string) => callModel("POST /v1/routines/:id/run-now", byId(id)),
  stop: (id: string) => call("POST /v1/routines/:id/stop", byId(id)),
  remove: (id: string) => call("DELETE /v1/routines/:id", byId(id)),
  // The limit travels in the query, beside the id in the path.
  listRuns: async (id: string, limit: number) =>
    listOf((await call("GET /v1/routines/:id/history", { ...byId(id), query: { limit } })).runs),
  // A run's id is enough here and in `sendRun`; the routine's id is not needed.
  findRun: (runId: string) => call("GET /v1/routines/runs/:runId", { params: { runId } }),
  sendRun: (runId: string) => call("POST /v1/routines/runs/:runId/send", { params: { runId } }),
  /** A new version keeps the hour, also while its user travels. */
  importYaml: (yaml: string, replaces: boolean) =>
    call("POST /v1/routines/import", {
      body: { yaml, replaces, ...(!replaces && { timezone: browserTimeZone() }) },
    }),
  readYaml,
  /** Imports the stored text again, this time without a computer that runs it. */
  async moveToService(id: string) {
    // Read first: if this fails, the error reaches the caller and nothing has been imported.
    const yaml = await readYaml(id);
    // Unlike `importYaml`, this sends neither `replaces` nor a time zone.
    return (await call("POST /v1/routines/import", { body: { yaml } })).routine;
  },
  // The signal belongs to one run and not to the routine, and the run's id goes in the body.
  rate: (run_id: string, signal: FeedbackSignal) =>
    call("POST /v1/routines/feedback", { body: { run_id, signal } }),
};

/**
 * Three minutes, for the requests that start a run or decide on one. It is spread next to `params`
 * and `body`, since it is an option of the call and not part of what is sent.
 */
const RUN_TIMEOUT = { timeoutMs: 180_000 };

export const agentRequests = {
  /** With the run that is asked for, however old it is. */
  async loadOverview(run?: string): Promise<AgentsOverview> {
    // Without a run the query value is undefined.
    const overview = await callModel("GET /v1/agents", { query: { run } });
    // Rebuilt field by field, so a field that is new in the overview stays invisible to the pages
    // until it is added here. Missing lists become empty, and missing limits become no cap, no
    // spending and the status "ok".
    return {
      blueprints: listOf(overview.blueprints),
      runs: listOf(overview.runs),
      pendingApprovals: listOf(overview.pendingApprovals),
      circuitBreakers: overview.circuitBreakers ?? {
        dailyHardCapUsd: null,
        currentDailySpendUsd: 0,
        status: "ok",
      },
      availableVendors: listOf(overview.availableVendors),
      generalTools: listOf(overview.generalTools),
    };
  },
  // An empty agent id is sent as undefined, here and in `run`. The quote is asked for three steps,
  // whichever agent it is.
  quote: (agentId: string) =>
    callModel("POST /v1/agents/quote", { body: { agentId: agentId || undefined, steps: 3 } }),
  // Waits up to the three minutes of `RUN_TIMEOUT`.
  run: (agentId: string, goal: string) =>
    callModel("POST /v1/agents/run", { body: { agentId: agentId || undefined, goal }, ...RUN_TIMEOUT }),
  // Takes the two ids from any object that has them, so a pending approval can be passed as it is.
  // The run goes into the path and the approval into the body, which tells apart several approvals
  // of one run.
  decide: ({ runId, approvalId }: { runId: string; approvalId: string }, decision: Decision) =>
    callModel("POST /v1/agents/approvals/:runId", {
      params: { runId },
      body: { decision, approvalId },
      ...RUN_TIMEOUT,
    }),
  // Ends exactly one run, by its id. `stopRunsOf` finds the ids when the caller has none.
  stop: (runId: string) => call("POST /v1/agents/runs/:runId/stop", { params: { runId } }),
  /**
   * A run that a page has just started has no id there yet, and is known by its goal: the same agent can do a task meanwhile.
   * Without a goal, all of the agent's runs end.
   */
  async stopRunsOf(agentId: string, goal?: string) {
    // Asks for the active runs afresh, so the ids do not depend on what a page has loaded.
    const { runs } = await call("GET /v1/agents/runs/active");
    // The title is compared as the beginning of the goal: a run titled "Sum up the March" belongs
    // to the goal " Sum up the March report", once the outer spaces are cut.
    const isMeant = (run: AgentRun) =>
      run.agentId === agentId && (goal === undefined || goal.trim().startsWith(run.title));
    // The stops go out together. If one fails, the whole call fails, although the others have been
    // sent by then. When no run is meant, nothing is sent and the call succeeds.
    await Promise.all(runs.flatMap((run) => (isMeant(run) ? agentRequests.stop(run.runId) : [])));
  },
  listSaved: async () => listOf((await call("GET /v1/agents/definitions")).definitions),
  // A name and instructions are required here, while `update` can send just what changes.
  create: (body: AgentChange & { name: string; instructions: string }) =>
    call("POST /v1/agents/definitions", { body }),
  update: (id: string, body: AgentChange & { base?: Record<string, unknown> }) =>
    call("PATCH /v1/agents/definitions/:id", { ...byId(id), body }),
  remove: (id: string) => call("DELETE /v1/agents/definitions/:id", byId(id)),
  // Takes no goal, only the id of the saved agent.
  runSaved: (id: string) => callModel("POST /v1/agents/definitions/:id/run", { ...byId(id), ...RUN_TIMEOUT }),
};

export const workManagementApi = {
  // Asks for as many items as a plan can hold. `total` is handed on beside the list, so a caller
  // can tell when there are more than it received.
  async listItems(projectId: string) {
    const query = { limit: MAX_PLANNED_ITEMS };
    const { items, total } = await call("GET /v1/work-management/projects/:projectId/items", {
      ...inProject(projectId),
      query,
    });
    return { items: listOf(items), total };
  },
  // Gives the ids of the items whose comments match, not the comments.
  findInComments: async (projectId: string, text: string) =>
    listOf(
      (
        await call("GET /v1/work-management/projects/:projectId/comments/search", {
          ...inProject(projectId),
          query: { text },
        })
      ).item_ids,
    ),
  // Only builds the address and sends nothing. `call.path` leaves out the base, so it is put in
  // front here, as `fetchReportFile` does too.
  streamUrl: (projectId: string) =>
    resolveApiBase() + call.path("GET /v1/work-management/projects/:projectId/stream", inProject(projectId)),
  createItem: (projectId: string, body: { title: string; priority: WorkPriority }) =>
    call("POST /v1/work-management/projects/:projectId/items", { ...inProject(projectId), body }),
  getItem: (itemId: string) => call("GET /v1/work-management/items/:itemId", ofItem(itemId)),
  updateItem: (itemId: string, body: ItemChange) =>
    call("PATCH /v1/work-management/items/:itemId", { ...ofItem(itemId), body }),
  // Sent as DELETE, but `listDeleted` still lists such items and `restoreItem` brings one back by
  // the same id.
  archiveItem: (itemId: string) => call("DELETE /v1/work-management/items/:itemId", ofItem(itemId)),
  listDeleted: async (projectId: string) =>
    listOf(
      (await call("GET /v1/work-management/projects/:projectId/deleted-items", inProject(projectId))).items,
    ),
  restoreItem: (itemId: string) => call("POST /v1/work-management/items/:itemId/restore", ofItem(itemId)),
  // The revision names the state that is being accepted. Its type is unknown because it is passed
  // on without being read.
  accept: (itemId: string, revision: unknown) =>
    call("POST /v1/work-management/items/:itemId/accept", { ...ofItem(itemId), body: { revision } }),
  // The direction matters: `itemId` is the one that has to wait, and `blocked_by_id` is the one it
  // waits for.
  addDependency: (itemId: string, blocked_by_id: string) =>
    call("POST /v1/work-management/items/:itemId/dependencies", {
      ...ofItem(itemId),
      body: { blocked_by_id },
    }),
  // The blocker is named by its item id, the same one that was given to `addDependency`.
  removeDependency: (itemId: string, blockerId: string) =>
    call("DELETE /v1/work-management/items/:itemId/dependencies/:blockerId", {
      params: { itemId, blockerId },
    }),

  // Takes the same policy as `execute`, so the price is asked for the way in which the item will
  // run.
  quote: (itemId: string, execution_policy: ExecutionPolicy) =>
    callModel("POST /v1/work-management/items/:itemId/quote", {
      ...ofItem(itemId),
      body: { execution_policy },
    }),
  // The caller makes the key. A repeat of the same start has to carry the same key to be
  // recognised as one, and a new start needs a new key.
  execute: (itemId: string, execution_policy: ExecutionPolicy, idempotency_key: string) =>
    callModel("POST /v1/work-management/items/:itemId/execute", {
      ...ofItem(itemId),
      body: { execution_policy, idempotency_key },
    }),
  // One item can have several executions, so this and `stop` need the attempt as well.
  refresh: (itemId: string, attemptId: string) =>
    call("POST /v1/work-management/items/:itemId/executions/:attemptId/refresh", {
      params: { itemId, attemptId },
    }),
  stop: (itemId: string, attemptId: string) =>
    call("POST /v1/work-management/items/:itemId/executions/:attemptId/stop", {
      params: { itemId, attemptId },
    }),

  // Needs no attempt, unlike `stop`: the item alone names what is running there.
  stopOnComputer: (itemId: string) =>
    call("POST /v1/work-management/items/:itemId/on-computer/stop", ofItem(itemId)),

  listComments: async (itemId: string) =>
    listOf((await call("GET /v1/work-management/items/:itemId/comments", ofItem(itemId))).comments),
  // The outer `body` is the request's body, the inner one the field that holds the comment's text.
  addComment: (itemId: string, body: string) =>
    call("POST /v1/work-management/items/:itemId/comments", { ...ofItem(itemId), body: { body } }),
  deleteComment: (itemId: string, id: string) =>
    call("DELETE /v1/work-management/items/:itemId/comments/:id", { params: { itemId, id } }),
  listAttachments: async (itemId: string) =>
    listOf((await call("GET /v1/work-management/items/:itemId/attachments", ofItem(itemId))).attachments),
  // An attachment is a name and a URL; no file is uploaded here.
  addAttachment: (itemId: string, body: { name: string; url: string }) =>
    call("POST /v1/work-management/items/:itemId/attachments", { ...ofItem(itemId), body }),
  deleteAttachment: (itemId: string, id: string) =>
    call("DELETE /v1/work-management/items/:itemId/attachments/:id", { params: { itemId, id } }),

  listViews: async (projectId: string) =>
    listOf((await call("GET /v1/work-management/projects/:projectId/views", inProject(projectId))).views),
  // The view goes without an id. `deleteView` needs one, which comes from `listViews`.
  saveView: (projectId: string, body: Omit<WorkView, "id">) =>
    call("POST /v1/work-management/projects/:projectId/views", { ...inProject(projectId), body }),
  deleteView: (id: string) => call("DELETE /v1/work-management/views/:id", byId(id)),

  // Sends the browser's time zone, so the answer can depend on where the user is.
  plan: (projectId: string) =>
    call("GET /v1/work-management/projects/:projectId/plan", {
      ...inProject(projectId),
      query: { timezone: browserTimeZone() },
    }),
  report: (projectId: string) =>
    call("GET /v1/work-management/projects/:projectId/report", inProject(projectId)),
  listTemplates: async () => listOf((await call("GET /v1/work-management/templates")).templates),
  applyTemplate: (projectId: string, key: string) =>
    call("POST /v1/work-management/projects/:projectId/templates/:key/instantiate", {
      params: { projectId, key },
    }),
  // Hands on the reply as it came, not a bare list as most of the list calls here do.
  listMilestones: (projectId: string) =>
    call("GET /v1/work-management/projects/:projectId/milestones", inProject(projectId)),
  // The project is in the path and the milestone itself in the body, while deleting takes the
  // milestone's id alone.
  saveMilestone: (projectId: string, body: WorkMilestone) =>
    call("PUT /v1/work-management/projects/:projectId/milestones", { ...inProject(projectId), body }),
  deleteMilestone: (id: string) => call("DELETE /v1/work-management/milestones/:id", byId(id)),

  listForms: async (projectId: string) =>
    listOf(
      (await call("GET /v1/work-management/projects/:projectId/intake-forms", inProject(projectId))).forms,
    ),
  createForm: (projectId: string, body: NewForm) =>
    call("POST /v1/work-management/projects/:projectId/intake-forms", { ...inProject(projectId), body }),
  rotateForm: (id: string) => call("POST /v1/work-management/intake-forms/:id/rotate", byId(id)),
  revokeForm: (id: string) => call("DELETE /v1/work-management/intake-forms/:id", byId(id)),

  listWorkflows: async (projectId: string) =>
    listOf(
      (await call("GET /v1/work-management/projects/:projectId/workflows", inProject(projectId))).workflows,
    ),
  // Saving belongs to a project. Publishing and instantiating are separate requests that take only
  // the workflow's id.
  saveWorkflow: (projectId: string, body: NewWorkflow) =>
    call("POST /v1/work-management/projects/:projectId/workflows", { ...inProject(projectId), body }),
  publishWorkflow: (id: string) => call("POST /v1/work-management/workflows/:id/publish", byId(id)),
  instantiateWorkflow: (id: string) => call("POST /v1/work-management/workflows/:id/instantiate", byId(id)),

  // The providers are the same list for each project, so no project is passed; the connections
  // belong to one.
  listProviders: async () => listOf((await call("GET /v1/work-management/connectors/providers")).providers),
  listConnections: async (projectId: string) =>
    listOf(
      (await call("GET /v1/work-management/projects/:projectId/connections", inProject(projectId)))
        .connections,
    ),
  createConnection: (projectId: string, body: NewConnection) =>
    call("POST /v1/work-management/projects/:projectId/connections", { ...inProject(projectId), body }),
  deleteConnection: (id: string) => call("DELETE /v1/work-management/connections/:id", byId(id)),
  syncConnection: (id: string) => call("POST /v1/work-management/connections/:id/sync", byId(id)),
};

/**
 * Uses `fetch` directly because the answer is read as a file. Cookies have to be asked for by
 * hand, since the service may be at another origin than the page.
 */
export async function fetchReportFile(projectId: string): Promise<Blob> {
  const path = call.path("GET /v1/work-management/projects/:projectId/report.csv", inProject(projectId));
  const reply = await fetch(resolveApiBase() + path, { credentials: "include" });
  // `fetch` also resolves for a 404 or a 500. Without this test the text of the error would be
  // saved as the report.
  if (!reply.ok) throw new ApiError({ message: "download failed", status: reply.status });
  return reply.blob();
}

/** The public form's requests carry its token and no cookie. */
function fetchIntake(formId: string, token: string, values?: Record<string, string>, key = "") {
  // Reading and sending share one path, so the GET route also serves to build the address of the
  // POST.
  const path = call.path("GET /v1/work-management/intake/:formId", { params: { formId } });
  // The values decide: without them this is a plain GET, as spreading undefined adds nothing. With
  // them it becomes a POST with a JSON body and the key.
  return fetch(resolveApiBase() + path, {
    credentials: "omit",
    headers: {
      "x-intake-token": token,
      ...(values && { "content-type": "application/json", "idempotency-key": key }),
    },
    ...(values && { method: "POST", body: JSON.stringify({ values }) }),
  });
}

/**
 * Undefined stands for each answer that is not a success, whatever its status. A broken connection
 * still throws.
 */
export async function loadIntakeForm(formId: string, token: string): Promise<IntakeForm | undefined> {
  const reply = await fetchIntake(formId, token);
  return reply.ok ? (await reply.json()).form : undefined;
}

/**
 * Made once for the module, so that the calls of `sendIntakeRequest` share it and a repeat can be
 * matched with an earlier attempt.
 */
const sendOnce = createRequestKeys(randomId, () => true);

/**
 * An answer from the service is returned with its status, also when it refuses the request; only
 * an attempt that may not have been answered throws.
 */
export async function sendIntakeRequest(formId: string, token: string, values: Record<string, string>) {
  // The form and its values as text identify a request, so changed values make it another one. The
  // token is not part of that text.
  const reply = await sendOnce(JSON.stringify([formId, values]), async (key) => {
    const answer = await fetchIntake(formId, token, values, key);
    // A proxy answers for a service that may have the request.
    if ([502, 503, 504].includes(answer.status)) throw unreachable();
    // A refusal such as a 400 is a real answer and ends the attempt here, unlike the three
    // statuses above.
    return answer;
  });
  // A body that is empty or not JSON must not hide the status, so it counts as having no problems
  // to list.
  const body = await reply.json().catch(() => undefined);
  return { status: reply.status, problems: listOf<string>(body?.problems) };
}
