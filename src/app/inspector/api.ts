/** What the inspector and the Run settings ask of the service. */
import { pathSegment } from "#common/pathSegment.ts";
import { apiClient } from "../../lib/api/client.ts";
import type { StoredTrace } from "../../lib/inspector/trace.ts";
import type { ModelDescriptor } from "../../lib/preferences/modelFilter.ts";

interface RunPreferences {
  system_prompt?: string | null;
  default_model?: { vendor: string; model_id: string } | null;
  prompt_defaults?: Record<string, unknown> | null;
}

export const loadStoredTrace = async (threadId: string) =>
  (await apiClient.get<StoredTrace>(`/v1/sync/conversation/${pathSegment(threadId)}/trace`)) ?? {};

export const listModels = async () =>
  (await apiClient.get<{ models?: ModelDescriptor[] }>("/v1/models"))?.models;

export const loadRunPreferences = async () =>
  (await apiClient.get<RunPreferences>("/v1/account/preferences")) ?? {};

export const saveRunPreferences = (change: RunPreferences) =>
  apiClient.post("/v1/account/preferences", change);
