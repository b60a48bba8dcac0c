/**
 * An account's settings and short lists: encrypted JSON documents of a kind, each under an id. Every access names the
 * account. Whatever is paged, filtered, summed or shared gets a table of its own instead.
 */
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { notFound } from "../errors.ts";
import { createAccountExport } from "./accountExport.ts";
import { createEncryption } from "./encryption.ts";
import { createListLimit } from "./wholeLists.ts";

export type Document = Record<string, unknown>;

/** For kinds of which an account has one. */
const ONLY = "";

export function createRecords({ db, now, use }: ServiceContext) {
  const encryption = use(createEncryption);
  migrate(db, "records", [
    `CREATE TABLE IF NOT EXISTS records (
    key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, kind TEXT NOT NULL,
    id TEXT NOT NULL, data TEXT NOT NULL, changed_at INTEGER NOT NULL, UNIQUE (account_id, kind, id)
  ) STRICT`,
    // These two kinds move into tables of their own, whose migrations read them as they are.
    encryption.encryptColumn("records", "data", { where: "kind NOT IN ('project', 'conversation')" }),
  ]);
  type Row = { kind: string; id: string; data: string };
  const one = db
    .prepare<[string, string, string], string>(
      "SELECT data FROM records WHERE account_id = ? AND kind = ? AND id = ?",
    )
    .pluck();
  const every = db.prepare<[string], Row>(
    "SELECT kind, id, data FROM records WHERE account_id = ? ORDER BY key",
  );
  const all = db
    .prepare<[string, string], string>(
      "SELECT data FROM records WHERE account_id = ? AND kind = ? ORDER BY key",
    )
    .pluck();
  const requireRoom = createListLimit<[string, string]>(db, {
    table: "records",
    content: "data",
    which: "account_id = ? AND kind = ?",
  });
  const store = db.prepare(
    `INSERT INTO records (account_id, kind, id, data, changed_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (account_id, kind, id) DO UPDATE SET data = excluded.data, changed_at = excluded.changed_at`,
  );
  const drop = db.prepare("DELETE FROM records WHERE account_id = ? AND kind = ? AND id = ?");

  const open = <T = Document>(accountId: string, data: string): T =>
    JSON.parse(encryption.decryptCell(accountId, data));
  const find = <T extends object = Document>(accountId: string, kind: string, id = ONLY): T | undefined => {
    const data = one.get(accountId, kind, id);
    return data === undefined ? undefined : open<T>(accountId, data);
  };
  function put(accountId: string, kind: string, data: object, id = ONLY): void {
    const cell = encryption.encryptCell(accountId, JSON.stringify(data));
    if (id !== ONLY) requireRoom(id, cell.length, accountId, kind);
    store.run(accountId, kind, id, cell, now());
  }

  use(createAccountExport).add((accountId) => {
    const records: Record<string, Document[]> = {};
    const openCell = encryption.openCells(accountId);
    for (const { kind, id, data } of every.all(accountId)) {
      records[kind] ??= [];
      // The keys of vendors and of the backup folder are secrets, also in their encrypted form.
      const { key_blob: _, cell: __, ...document } = JSON.parse(openCell(data)) as Document;
      records[kind].push({ ...(id !== ONLY && { id }), ...document });
    }
    return { records };
  });

  return {
    /** In the order in which they were made. */
    list<T extends object = Document>(accountId: string, kind: string): T[] {
      const stored = all.all(accountId, kind);
      if (stored.length === 0) return [];
      const openCell = encryption.openCells(accountId);
      return stored.map((data) => JSON.parse(openCell(data)) as T);
    },
    find,
    get<T extends object = Document>(accountId: string, kind: string, id = ONLY): T {
      const document = find<T>(accountId, kind, id);
      if (!document) throw notFound();
      return document;
    },
    put,
    /** Fields that the change does not name stay. */
    merge(accountId: string, kind: string, change: Document, id = ONLY): Document {
      const merged = { ...find(accountId, kind, id), ...change };
      put(accountId, kind, merged, id);
      return merged;
    },
    remove: (accountId: string, kind: string, id = ONLY): boolean =>
      drop.run(accountId, kind, id).changes > 0,
  };
}
