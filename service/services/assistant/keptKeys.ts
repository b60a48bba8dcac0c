/** Vendor keys that their owners leave with the service, for what runs while no browser is open. Sealed, as a team's are. */
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createEncryption } from "../encryption.ts";

export function createKeptKeys({ db, now, use }: ServiceContext) {
  const encryption = use(createEncryption);
  migrate(db, "kept-vendor-keys", [
    `CREATE TABLE kept_vendor_keys (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, vendor TEXT NOT NULL,
      sealed_key BLOB NOT NULL, kept_since TEXT NOT NULL, PRIMARY KEY (account_id, vendor)
    ) STRICT`,
  ]);
  // Replacing a key updates its row in place, so the rowid stays and the vendor keeps its position
  // in the list. A vendor that is dropped and kept again usually moves to the end.
  const select = db.prepare<[string], { vendor: string; sealed: Buffer; kept_since: string }>(
    "SELECT vendor, sealed_key AS sealed, kept_since FROM kept_vendor_keys WHERE account_id = ? ORDER BY rowid",
  );
  // The values go in by position, so they must follow the column order of the table. The conflict
  // is on account and vendor: a second key for the same vendor takes the place of the first.
  const upsert = db.prepare(
    `INSERT INTO kept_vendor_keys VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET sealed_key = excluded.sealed_key, kept_since = excluded.kept_since`,
  );
  const remove = db.prepare("DELETE FROM kept_vendor_keys WHERE account_id = ? AND vendor = ?");
  const removeAll = db.prepare("DELETE FROM kept_vendor_keys WHERE account_id = ?");

  // The export names the vendor and the date alone; the sealed key stays out of it.
  use(createAccountExport).add((accountId) => ({
    kept_vendor_keys: select.all(accountId).map(({ vendor, kept_since }) => ({ vendor, kept_since })),
  }));

  return {
    list: (accountId: string): string[] => select.all(accountId).map(({ vendor }) => vendor),
    // The whole connection is sealed, so an endpoint or deployment comes back from `open` along
    // with the credential. The vendor also stands in a plain column, which lets `list` and `drop`
    // work without decrypting.
    keep: (accountId: string, key: VendorConnection): void =>
      void upsert.run(accountId, key.vendor, encryption.encryptJson(accountId, key), isoDate(now())),
    drop: (accountId: string, vendor: string): void => void remove.run(accountId, vendor),
    dropAll: (accountId: string): void => void removeAll.run(accountId),
    /** In the clear: for the assistant's calls alone, never for a reply. */
    open: (accountId: string): VendorConnection[] =>
      select.all(accountId).map(({ sealed }) => encryption.decryptJson<VendorConnection>(accountId, sealed)),
  };
}
