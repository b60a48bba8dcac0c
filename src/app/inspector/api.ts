/** What the inspector and the Run settings ask of the service. */
import type { historyApi } from "#common/api/history.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { clientFor } from "../../lib/api/clientFor.ts";

const call = clientFor<typeof historyApi & typeof modelsApi & typeof preferencesApi>();

export const loadStoredTrace = (id: string) =>
  call("GET /v1/sync/conversation/:id/trace", { params: { id } });

export const listModels = async () => (await call("GET /v1/models")).models;

export const loadPreferences = () => call("GET /v1/account/preferences");

export const savePreferences = (
  body: Partial<Pick<AccountPreferences, "system_prompt" | "default_model">> & {
    base?: Record<string, unknown>;
  },
) => call("POST /v1/account/preferences", { body });
