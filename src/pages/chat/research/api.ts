/** The requests of the pages that ask several models at once. */
import {
  type DebateResult,
  DUZADODUDUV_STRATEGY_ID,
  type ResearchResult,
  type ReviewEstimate,
} from "../../../../common/chat/research.ts";
import type { OrchestrateResult } from "../../../../common/chat/wire.ts";
import { apiClient } from "../../../lib/api/client.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";

export type ResearchRequest = object;
export type DebateRequest = object;

/** These pages send no keys, so they can only use the models that the service has a key for. */
export async function listUsableModels(): Promise<ModelDescriptor[]> {
  const { models } = (await apiClient.get("/v1/models")) as { models: ModelDescriptor[] };
  return models.filter((model) => model.available);
}

export const runResearch = (body: ResearchRequest, signal: AbortSignal) =>
  apiClient.post("/v1/research", body, { signal }) as Promise<ResearchResult>;

export const listDebateRoles = () =>
  apiClient.get("/v1/devezezaze/debate-roles") as Promise<{ roles: { id: string; name: string }[] }>;

export const runDebate = (body: DebateRequest, signal: AbortSignal) =>
  apiClient.post("/v1/devezezaze/debate", body, { signal }) as Promise<DebateResult>;

export const estimateReview = (input: string) =>
  apiClient.post("/v1/orchestrate/estimate", {
    strategy_id: DUZADODUDUV_STRATEGY_ID,
    input,
  }) as Promise<ReviewEstimate>;

export const runReview = (prompt: string, signal: AbortSignal) =>
  apiClient.post(
    "/v1/orchestrate",
    { prompt, mode: "strategy", strategy_id: DUZADODUDUV_STRATEGY_ID },
    { signal },
  ) as Promise<OrchestrateResult>;
