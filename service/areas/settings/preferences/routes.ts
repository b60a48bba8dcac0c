/** Settings that follow the account from browser to browser. */
import { preferencesApi, type SyncSettings } from "#common/api/settings/preferences.ts";
import { isVendorId } from "#common/vendors.ts";
import { isOffered, listKnownNames } from "#node/vendors/chatModels.ts";
import { defineRoutes } from "../../../routes.ts";
import { createArtifactTexts } from "../../../services/artifacts/artifactTexts.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createGuidelines } from "../../../services/guidelines.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRecords } from "../../../services/records.ts";

/**
 * Lies beneath whatever an account has saved, so a field that was never saved still has a value.
 */
const DEFAULT_SYNC_SETTINGS: SyncSettings = { interval: 30_000, localStoragePath: null };

export default defineRoutes(preferencesApi, ({ use }) => {
  const [preferences, guidelines, records] = [
    use(createPreferences),
    use(createGuidelines),
    use(createRecords),
  ];
  const [artifactTexts, keys] = [use(createArtifactTexts), use(createKeys)];
  const notificationRules = use(createNotificationRules);
  const findSyncSettings = (accountId: string): SyncSettings => ({
    ...DEFAULT_SYNC_SETTINGS,
    ...records.find(accountId, "sync-settings"),
  });
  /** Those that keep to the clock of the profile move with it: else a traveller hears of the morning at noon. */
  function moveQuietHours(accountId: string, from = "", to = ""): void {
    // Quiet hours move only if they were set to the old zone of the profile. Going from
    // Europe/Paris to Asia/Tokyo moves hours kept in Europe/Paris, but leaves hours kept in
    // America/New_York as they are.
    const { quiet_hours } = notificationRules.get(accountId);
    if (to !== from && quiet_hours.tz === from)
      notificationRules.change(accountId, { quiet_hours: { ...quiet_hours, tz: to } });
  }
  return {
    "GET /v1/account/preferences": ({ account }) => preferences.get(account.id),
    "POST /v1/account/preferences": ({ account, body }) => {
      // Must be read before the change: it is the base of the merge, and it holds the old time
      // zone that moveQuietHours compares with the one read back afterwards.
      const before = preferences.get(account.id);
      preferences.change(account.id, mergeSaved(before, body));
      moveQuietHours(account.id, before.profile_timezone, preferences.get(account.id).profile_timezone);
      return {};
    },
    "GET /v1/models/favorites/validate": async ({ account }) => {
      // The connections are asked once for the whole list, not once for each favourite. Stale
      // favourites are only reported here; none is removed.
      const reached = await keys.askVendors({ accountId: account.id });
      const { favorite_models } = preferences.get(account.id);
      return {
        stale: favorite_models.filter(({ vendor, model_id }) => {
          // A vendor that isn't known gets an empty list, and so its favourites are never called
          // stale.
          const known = isVendorId(vendor) ? listKnownNames(vendor) : [];
          // What is deployed at Azure or installed on a computer, the window there alone knows.
          if (known.length === 0) return false;
          // A connection that was reached decides by what it offers. Without one, the list of
          // known names decides, so a favourite can be judged even when its vendor gave no answer.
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
      // The change is merged with the settings as the account sees them, defaults included, not
      // just with the stored record.
      records.merge(account.id, "sync-settings", mergeSaved(findSyncSettings(account.id), body));
      return {};
    },

    "GET /v1/rooms/users/me/guidelines": ({ account }) => ({
      body: guidelines.find(account.id) ?? {},
      guidelines: artifactTexts.listStepSources(account.id, "guideline"),
    }),
    "POST /v1/rooms/users/me/guidelines": ({ account, body }) => {
      const stored = guidelines.find(account.id) ?? {};
      // With a base, stored fields that the merge doesn't return are kept. Without one, the result
      // of the merge is all that is saved.
      guidelines.save(account.id, { ...(body.body.base && stored), ...mergeSaved(stored, body.body) });
      return {};
    },
  };
});
