/** Settings that follow the account from browser to browser. */
import { preferencesApi, type SyncSettings } from "#common/api/settings/preferences.ts";
import { isSameModel } from "#common/preferences.ts";
import { listModels } from "#node/vendors/catalogue.ts";
import { defineRoutes } from "../../../routes.ts";
import { createArtifactTexts } from "../../../services/artifacts/artifactTexts.ts";
import { createGuidelines } from "../../../services/guidelines.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRecords } from "../../../services/records.ts";

const DEFAULT_SYNC_SETTINGS: SyncSettings = { interval: 30_000, localStoragePath: null };

export default defineRoutes(preferencesApi, ({ use }) => {
  const [preferences, guidelines, records] = [
    use(createPreferences),
    use(createGuidelines),
    use(createRecords),
  ];
  const artifactTexts = use(createArtifactTexts);
  return {
    "GET /v1/account/preferences": ({ account }) => preferences.get(account.id),
    "POST /v1/account/preferences": ({ account, body }) => {
      preferences.change(account.id, body);
      return {};
    },
    "GET /v1/models/favorites/validate": ({ account }) => {
      const offered = listModels().map(({ vendor, modelId }) => ({ vendor, model_id: modelId }));
      const favorites = preferences.get(account.id).favorite_models;
      return {
        stale: favorites.filter((favorite) => !offered.some((model) => isSameModel(model, favorite))),
      };
    },

    "GET /v1/prefs": ({ account }) => ({ prefs: preferences.getAppPrefs(account.id) }),
    "PATCH /v1/prefs": ({ account, body }) => ({ prefs: preferences.changeAppPrefs(account.id, body) }),

    "GET /v1/sync/settings": ({ account }) => ({
      ...DEFAULT_SYNC_SETTINGS,
      ...records.find(account.id, "sync-settings"),
    }),
    "PATCH /v1/sync/settings": ({ account, body }) => {
      records.merge(account.id, "sync-settings", body);
      return {};
    },

    "GET /v1/rooms/users/me/guidelines": ({ account }) => ({
      body: guidelines.find(account.id) ?? {},
      guidelines: artifactTexts.listStepSources(account.id, "guideline"),
    }),
    "POST /v1/rooms/users/me/guidelines": ({ account, body }) => {
      guidelines.save(account.id, body.body);
      return {};
    },
  };
});
