/** The vendor keys that a browser has stored under its account's content key, when that key changes. */
import type { StoredVendorKey } from "#common/api/vendorKeys.ts";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";
import { createRecords } from "./records.ts";

export function createStoredVendorKeys({ use }: ServiceContext) {
  const records = use(createRecords);
  return {
    /** Takes every key under the new content key, by vendor. Run it in the transaction that makes the old one useless. */
    replaceAll(accountId: string, blobs: Record<string, string>): void {
      for (const { vendor } of records.list<StoredVendorKey>(accountId, "vendor-key")) {
        if (!Object.hasOwn(blobs, vendor))
          throw refuse(409, "vendor_keys_changed", "A vendor key was added meanwhile. Please try again.");
        records.merge(accountId, "vendor-key", { key_blob: blobs[vendor] }, vendor);
      }
    },
  };
}
