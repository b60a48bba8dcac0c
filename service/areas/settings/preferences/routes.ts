/** Settings that follow the account from browser to browser. */
import { preferencesApi, type SyncSettings } from "#common/api/settings/preferences.ts";
import { isVendorId } from "#common/vendors.ts";
import { isOffered, listKnownNames } from "#node/vendors/chatModels.ts";
import { defineRoutes } from "../../../routes.ts";
import { createArtifactTexts } from "../../../services/artifacts/artifactTexts.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createGuidelines } from "../../../services/guidelines.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRecords } from "../../../services/records.ts";

const DEFAULT_SYNC_SETTINGS: SyncSettings = { interval: 30_000, localStoragePath: null };

export default defineRoutes(preferencesApi, ({ use }) => {
  const [preferences, guidelines, records] = [
    use(createPreferences),
    use(createGuidelines),
    use(createRecords),
  ];
  const [artifactTexts, keys] = [use(createArtifactTexts), use(createKeys)];
  const findSyncSettings = (accountId: string): SyncSettings => ({
    ...DEFAULT_SYNC_SETTINGS,
    ...records.find(accountId, "sync-settings"),
  });
  return {
    "GET /v1/account/preferences": ({ account }) => preferences.get(account.id),
    "POST /v1/account/preferences": ({ account, body }) => {
      preferences.change(account.id, mergeSaved(preferences.get(account.id), body));
      return {};
    },
    "GET /v1/models/favorites/validate": async ({ account }) => {
      const reached = await keys.askVendors({ accountId: account.id });
      const { favorite_models } = preferences.get(account.id);
      return {
        stale: favorite_models.filter(({ vendor, model_id }) => {
          const known = isVendorId(vendor) ? listKnownNames(vendor) : [];
          // What is deployed at Azure or installed on a computer, the window there alone knows.
          if (known.length === 0) return false;
          const connection = reached.find((key) => key.vendor === vendor);
          return connection ? !isOffered(connection, model_id) : !known.includes(model_id);
        }),
      };
    },

    "GET /v1/prefs": ({ account }) => ({ prefs: preferences.getAppPrefs(account.id) }),
    "PATCH /v1/prefs": ({ account, body }) => ({
      prefs: preferences.changeAppPrefs(account.id, mergeSaved(preferences.getAppPrefs(account.id), body)),
    }),

    "GET /v1/sync/settings": ({ account }) => findSyncSettings(account.id),
    "PATCH /v1/sync/settings": ({ account, body }) => {
      records.merge(account.id, "sync-settings", mergeSaved(findSyncSettings(account.id), body));
      return {};
    },

    "GET /v1/rooms/users/me/guidelines": ({ account }) => ({
      body: guidelines.find(account.id) ?? {},
      guidelines: artifactTexts.listStepSources(account.id, "guideline"),
    }),
    "POST /v1/rooms/users/me/guidelines": ({ account, body }) => {
      const stored = guidelines.find(account.id) ?? {};
      guidelines.save(account.id, { ...(body.body.base && stored), ...mergeSaved(stored, body.body) });
      return {};
    },
  };
});
