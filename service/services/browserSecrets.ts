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

    /** Of the passphrases that vendor keys are still under although they were given up. */
    listEarlierSalts: (accountId: string): string[] =>
      records
        .list<StoredVendorKey>(accountId, "vendor-key")
        .flatMap(({ earlier_salt }) => earlier_salt ?? []),

    /**
     * Takes everything under the new content key. Run it in the transaction that makes the old one useless. With the salt
     * of a passphrase that is given up, the keys that its browser could not open remember that salt.
     */
    replaceAll(
      accountId: string,
      { vendor_keys, profile_blob }: RewrappedSecrets,
      givenUpSalt?: string | null,
    ): void {
      if (profile_blob) records.put(accountId, PROFILE, { profile_blob });
      if (!vendor_keys && !givenUpSalt) return;
      for (const stored of records.list<StoredVendorKey>(accountId, "vendor-key")) {
        const { vendor } = stored;
        if (vendor_keys && !Object.hasOwn(vendor_keys, vendor))
          throw refuse(409, "vendor_keys_changed", "A vendor key was added meanwhile. Please try again.");
        const key_blob = vendor_keys?.[vendor] ?? stored.key_blob;
        const earlier_salt =
          key_blob === stored.key_blob ? (stored.earlier_salt ?? givenUpSalt ?? undefined) : undefined;
        records.merge(accountId, "vendor-key", { key_blob, earlier_salt }, vendor);
      }
    },
  };
}
