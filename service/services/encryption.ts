/**
 * Encryption at rest, with AES-256-GCM. Each account has a key of its own, which goes with the account. These keys
 * are wrapped by the master key, a file beside the database: a copy of the database alone opens nothing.
 */
import { hkdfSync, randomBytes } from "node:crypto";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { UnusableFile } from "../serviceData.ts";
import { decrypt, encrypt } from "./atRest.ts";

const KEY_BYTES = 32;
export function createEncryption({ db }: ServiceContext) {
  migrate(db, "account-keys", [
    `CREATE TABLE account_keys (
      account_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, wrapped_key BLOB NOT NULL
    ) STRICT`,
    // Tells at the next start whether the key beside the database is still the same one.
    "CREATE TABLE master_key_check (key INTEGER PRIMARY KEY, sealed BLOB NOT NULL) STRICT",
  ]);
  const select = db
    .prepare<[string], Buffer>("SELECT wrapped_key FROM account_keys WHERE account_id = ?")
    .pluck();
  const insert = db.prepare("INSERT INTO account_keys VALUES (?, ?)");

  function loadMasterKey(): Buffer {
    const file = join(dirname(db.name), "master.key");
    const sealed =
      db.prepare<[], Buffer>("SELECT sealed FROM master_key_check").pluck().get() ??
      db.prepare<[], Buffer>("SELECT wrapped_key FROM account_keys LIMIT 1").pluck().get();
    if (!existsSync(file)) {
      // A new key would make everything stored so far unreadable without a word.
      if (sealed)
        throw new UnusableFile(
          `${file} is missing. Put it back beside the database: it opens the stored data.`,
        );
      writeFileSync(`${file}.new`, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
      renameSync(`${file}.new`, file);
    }
    const key = readFileSync(file);
    try {
      if (key.length !== KEY_BYTES) throw new Error("The key has another length.");
      if (sealed) decrypt(key, sealed);
    } catch (failure) {
      // New accounts' data would lie under a key that is gone once the right one is back.
      throw new UnusableFile(
        `${file} does not open the data in ${db.name}. Put back the key that was stored beside this database.`,
        failure,
      );
    }
    db.prepare("INSERT OR IGNORE INTO master_key_check VALUES (1, ?)").run(encrypt(key, randomBytes(16)));
    return key;
  }
  const masterKey = loadMasterKey();

  /** Lists open many rows of one account. */
  let latest: { readonly wrapped: Buffer; readonly key: Buffer } | undefined;

  function ensureAccountKey(accountId: string): Buffer {
    const wrapped = select.get(accountId);
    if (wrapped) {
      if (!latest?.wrapped.equals(wrapped)) latest = { wrapped, key: decrypt(masterKey, wrapped) };
      return latest.key;
    }
    const key = randomBytes(KEY_BYTES);
    insert.run(accountId, encrypt(masterKey, key));
    return key;
  }

  const encryptBytes = (accountId: string, plain: Buffer) => encrypt(ensureAccountKey(accountId), plain);
  const decryptBytes = (accountId: string, sealed: Buffer) => decrypt(ensureAccountKey(accountId), sealed);
  const encryptText = (accountId: string, text: string) => encryptBytes(accountId, Buffer.from(text));
  const decryptText = (accountId: string, sealed: Buffer) => decryptBytes(accountId, sealed).toString();

  const keyOf = (accountId: string | null) => (accountId === null ? masterKey : ensureAccountKey(accountId));
  const encryptCell = (accountId: string | null, text: string): string =>
    encrypt(keyOf(accountId), Buffer.from(text)).toString("base64");

  return {
    encrypt: encryptText,
    decrypt: decryptText,
    encryptBytes,
    decryptBytes,
    /** For a thread that encrypts or opens what would hold up everybody. */
    keyOf: ensureAccountKey,
    encryptJson: (accountId: string, value: unknown): Buffer => encryptText(accountId, JSON.stringify(value)),
    decryptJson: <T>(accountId: string, sealed: Buffer): T => JSON.parse(decryptText(accountId, sealed)) as T,
    /** For a TEXT column. Without an account, under the master key. */
    encryptCell,
    decryptCell: (accountId: string | null, cell: string): string =>
      decrypt(keyOf(accountId), Buffer.from(cell, "base64")).toString(),
    /** For many cells of one account: looking its key up for each takes longer than opening them. */
    openCells(accountId: string): (cell: string) => string {
      const key = ensureAccountKey(accountId);
      return (cell) => decrypt(key, Buffer.from(cell, "base64")).toString();
    },
    /** A migration step for a TEXT column that was written in the clear. `owner` and `where` are SQL. */
    encryptColumn:
      (table: string, column: string, { owner = "account_id", where = "1" } = {}) =>
      (): void => {
        const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
        const rows = db.prepare<[], { row: number; accountId: string | null; text: string }>(
          `SELECT rowid AS row, ${owner} AS accountId, ${column} AS text FROM ${table} WHERE ${where}`,
        );
        for (const { row, accountId, text } of rows.all()) update.run(encryptCell(accountId, text), row);
      },
    /** A secret of the service for one purpose, the same at every start. */
    deriveSecret: (purpose: string): string =>
      Buffer.from(hkdfSync("sha256", masterKey, "", purpose, 32)).toString("base64"),
    /** For secrets that belong to no single account, such as a team's key. */
    encryptShared: (text: string): Buffer => encrypt(masterKey, Buffer.from(text)),
    decryptShared: (sealed: Buffer): string => decrypt(masterKey, sealed).toString(),
  };
}
