/** The settings that follow an account from browser to browser. A change keeps the fields that it does not name. */
import type { AppPrefs } from "#common/api/settings/preferences.ts";
import type { AccountPreferences, ModelRef } from "#common/preferences.ts";
import type { ServiceContext } from "../context.ts";
import { createAccounts } from "./accounts.ts";
import { createRecords } from "./records.ts";
import { createAccountSharedSettings } from "./sharedSettings.ts";

type Change = { display_name?: string | undefined; default_model?: ModelRef | null | undefined };

export function createPreferences({ db, use }: ServiceContext) {
  const [accounts, records] = [use(createAccounts), use(createRecords)];
  const sharedSettings = use(createAccountSharedSettings);

  const change = db.transaction((accountId: string, fields: Change) => {
    const { default_model } = fields;
    if (default_model !== undefined) sharedSettings.setDefaultModel(accountId, default_model);
    records.merge(accountId, "preferences", { ...fields, ...(default_model && { default_model: null }) });
    if (fields.display_name !== undefined) accounts.setName(accountId, fields.display_name || null);
  });

  return {
    get(accountId: string): AccountPreferences {
      const stored = records.find<Partial<AccountPreferences>>(accountId, "preferences");
      // Earlier releases stored the default model in this record.
      const default_model = sharedSettings.findDefaultModel(accountId) ?? stored?.default_model ?? null;
      return { favorite_vendors: [], favorite_models: [], ...stored, default_model };
    },
    change: (accountId: string, fields: Record<string, unknown>): void => change(accountId, fields),

    /** How the app itself behaves, such as its simple or advanced mode. */
    getAppPrefs: (accountId: string): AppPrefs => records.find<AppPrefs>(accountId, "prefs") ?? {},
    changeAppPrefs: (accountId: string, fields: AppPrefs): AppPrefs =>
      records.merge(accountId, "prefs", fields),
  };
}
