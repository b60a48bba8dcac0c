/** The settings that follow an account from browser to browser. A change keeps the fields that it does not name. */
import type { AppPrefs } from "../../../common/api/settings/preferences.ts";
import type { AccountPreferences } from "../../../common/preferences.ts";
import type { ServiceContext } from "../context.ts";
import { createAccounts } from "./accounts.ts";
import { createRecords } from "./records.ts";

export function createPreferences({ db, use }: ServiceContext) {
  const [accounts, records] = [use(createAccounts), use(createRecords)];

  const change = db.transaction((accountId: string, fields: { display_name?: string | undefined }) => {
    records.merge(accountId, "preferences", fields);
    if (fields.display_name !== undefined) accounts.setName(accountId, fields.display_name || null);
  });

  return {
    get: (accountId: string): AccountPreferences => ({
      favorite_vendors: [],
      favorite_models: [],
      default_model: null,
      ...records.find<Partial<AccountPreferences>>(accountId, "preferences"),
    }),
    change: (accountId: string, fields: Record<string, unknown>): void => change(accountId, fields),

    /** How the app itself behaves, such as its simple or advanced mode. */
    getAppPrefs: (accountId: string): AppPrefs => records.find<AppPrefs>(accountId, "prefs") ?? {},
    changeAppPrefs: (accountId: string, fields: AppPrefs): AppPrefs =>
      records.merge(accountId, "prefs", fields),
  };
}
