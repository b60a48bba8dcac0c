/** The vendor, model and strategy that an account's clients share. They also are the account's default model. */
import { DEFAULT_MODEL_SURFACE, type ModelRef } from "#common/preferences.ts";
import { isVendorId } from "#common/vendors.ts";
import { createSharedSettings } from "#node/models/sharedSettings.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import type { ServiceContext } from "../context.ts";
import { createRecords } from "./records.ts";

export function createAccountSharedSettings({ now, use }: ServiceContext) {
  const records = use(createRecords);
  // Builds the settings anew at each call. What lasts lies in the account's records, one per
  // setting name.
  const of = (accountId: string) =>
    createSharedSettings(
      {
        // Unwraps the object that `set` stores. A stored null reads as the fallback, just like a
        // missing record.
        get: (name, fallback) => (records.find(accountId, name)?.value as typeof fallback) ?? fallback,
        set: (name, value) => records.put(accountId, name, { value }),
      },
      now,
    );

  return {
    of,

    // Undefined unless the stored vendor is a known one. A vendor without a model gets that
    // vendor's first model.
    findDefaultModel(accountId: string): ModelRef | undefined {
      const { vendor, model } = of(accountId).state();
      return isVendorId(vendor) ? { vendor, model_id: model ?? firstModelOf({ vendor }) } : undefined;
    },

    // Null leaves both fields of the change undefined.
    setDefaultModel(accountId: string, model: ModelRef | null): void {
      const change = { vendor: model?.vendor, model: model?.model_id };
      of(accountId).execute({ change, surface: DEFAULT_MODEL_SURFACE });
    },
  };
}
