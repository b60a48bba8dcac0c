/** The requests of the pages that ask several models at once. */
import type { chatApi } from "#common/api/chat.ts";
import type { InputOf } from "#common/api/contract.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { researchApi } from "#common/api/research.ts";
import { DUZADODUDUV_STRATEGY_ID, type ReviewEstimate } from "#common/chat/research.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { readActivePrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";
import { followActiveProject, projectsStore } from "../../../lib/stores/projects.ts";
import { withOwnKeys } from "../../../lib/vault/ownKeys.ts";

/**
 * Joins three contracts, so that one client can type the calls to all of them.
 */
type Api = typeof researchApi & typeof modelsApi & typeof chatApi;
export type ResearchRequest = InputOf<Api["POST /v1/research"], "body">;
export type DebateRequest = InputOf<Api["POST /v1/devezezaze/debate"], "body">;

/**
 * Each request below goes through this client.
 */
const call = withOwnKeys(clientFor<Api>());

/** As in the chat. One that another device has deleted meanwhile would fail every question. */
async function nameProject() {
  // A failure here is swallowed: the question then goes out with the project that the store
  // already holds. The store must be read after the wait, or a change found by it would be missed.
  await followActiveProject().catch(() => {});
  return { project_id: projectsStore.getState().activeProject?.id };
}

/**
 * Leaves out models that are unavailable and those that are blocked.
 */
export const listUsableModels = async (): Promise<ModelDescriptor[]> =>
  (await call("GET /v1/models")).models.filter((model) => model.available && !model.blocked);

/** With where and in which mode it was asked. */
export async function runResearch(body: ResearchRequest, signal: AbortSignal) {
  // Read before the first wait, so a switch of mode meanwhile changes neither the request nor what
  // `asked` reports.
  const privacy = readActivePrivacyMode();
  const { project_id } = await nameProject();
  const options = { signal, privacyMode: privacy ?? undefined };
  // `project_id` comes last and so overrides one in `body`, even with undefined.
  const result = await call("POST /v1/research", { ...options, body: { ...body, project_id } });
  return { result, asked: { projectId: project_id, privacy } };
}

export const listDebateRoles = () => call("GET /v1/devezezaze/debate-roles");

/**
 * Unlike research and review, a debate is sent without a project.
 */
export const runDebate = (body: DebateRequest, signal: AbortSignal) =>
  call("POST /v1/devezezaze/debate", { body, signal });

/**
 * The assertion narrows the reply to this strategy's estimate; nothing checks it at run time.
 */
export const estimateReview = (input: string) =>
  call("POST /v1/orchestrate/estimate", {
    body: { strategy_id: DUZADODUDUV_STRATEGY_ID, input },
  }) as Promise<ReviewEstimate>;

/**
 * The caller picks `turn_id`, so it can ask `getRunUsage` for the cost even if this request fails
 * or is aborted and returns nothing.
 */
export const runReview = async (prompt: string, turn_id: string, signal: AbortSignal) => {
  const strategy = { mode: "strategy", strategy_id: DUZADODUDUV_STRATEGY_ID } as const;
  const body = { prompt, turn_id, ...strategy, ...(await nameProject()) };
  return call("POST /v1/orchestrate", { body, signal }) as Promise<OrchestrateResult>;
};

/** Of a run that has brought no result. It is named by its `turn_id`. */
export const getRunUsage = async (id: string) =>
  (await call("GET /v1/orchestrate/turns/:id/usage", { params: { id } })).usage;
