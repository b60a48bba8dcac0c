/** What the account's browsers store under its content key, which the service never has. */
import type { RewrappedSecrets, StoredVendorKey } from "#common/api/vendorKeys.ts";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";
import { createRecords } from "./records.ts";

const PROFILE = "private-profile";

export function createBrowserSecrets({ use }: ServiceContext) {
  const records = use(createRecords);
  const findProfile = (accountId: string): { profile_blob?: string } =>
    records.find(accountId, PROFILE) ?? {};
  return {
    findProfile,

    /** `base` is the profile that was changed. Only the browser could join it with what was saved meanwhile. */
    saveProfile(accountId: string, profile_blob: string | null, base: string | null): void {
      if ((findProfile(accountId).profile_blob ?? null) !== base)
        throw refuse(409, "changed_elsewhere", "This was changed elsewhere since you opened it.");
      if (profile_blob === null) records.remove(accountId, PROFILE);
      else records.put(accountId, PROFILE, { profile_blob });
    },

    /** Takes everything under the new content key. Run it in the transaction that makes the old one useless. */
    replaceAll(accountId: string, { vendor_keys, profile_blob }: RewrappedSecrets): void {
      if (profile_blob) records.put(accountId, PROFILE, { profile_blob });
      if (!vendor_keys) return;
      for (const { vendor } of records.list<StoredVendorKey>(accountId, "vendor-key")) {
        if (!Object.hasOwn(vendor_keys, vendor))
          throw refuse(409, "vendor_keys_changed", "A vendor key was added meanwhile. Please try again.");
        records.merge(accountId, "vendor-key", { key_blob: vendor_keys[vendor] }, vendor);
      }
    },
  };
}
