/** What the inspector and the Run settings ask of the service. */
import type { historyApi } from "#common/api/history.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { withOwnKeys } from "../../lib/vault/ownKeys.ts";

const call = clientFor<typeof historyApi & typeof modelsApi & typeof preferencesApi>();

export const loadStoredTrace = (id: string) =>
  call("GET /v1/sync/conversation/:id/trace", { params: { id } });

/** With a key the vendor itself says which models it has. After a reload, no key would be in memory yet without this. */
export const listModels = async () => (await withOwnKeys(call)("GET /v1/models")).models;

export const loadPreferences = () => call("GET /v1/account/preferences");

export const savePreferences = (
  body: Partial<Pick<AccountPreferences, "system_prompt" | "default_model">> & {
    base?: Record<string, unknown>;
  },
) => call("POST /v1/account/preferences", { body });
