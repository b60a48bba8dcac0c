/** Settings that follow the account from browser to browser. */

import { preferencesApi } from "../../../../../common/api/preferences.ts";
import { defineRoutes } from "../../../routes.ts";
import { createRecords } from "../../../services/records.ts";

/**
 * These are spread before the stored record, so what was saved wins and a new account still gets
 * all three fields.
 */
const DEFAULTS = { favorite_models: [], favorite_vendors: [], default_model: null };

export default defineRoutes(preferencesApi, ({ use }) => {
  // "preferences" and "prefs" are separate records, and a write to one never shows in the other.
  // Only the first is filled up with defaults; a missing "prefs" is answered with an empty object.
  const records = use(createRecords);
  return {
    "GET /v1/account/preferences": ({ account }) => ({
      ...DEFAULTS,
      ...records.find(account.id, "preferences"),
    }),
    "POST /v1/account/preferences": ({ account, body }) => ({
      ...DEFAULTS,
      ...records.merge(account.id, "preferences", body),
    }),
    "GET /v1/prefs": ({ account }) => ({ prefs: records.find(account.id, "prefs") ?? {} }),
    "PATCH /v1/prefs": ({ account, body }) => ({ prefs: records.merge(account.id, "prefs", body) }),
  };
});
