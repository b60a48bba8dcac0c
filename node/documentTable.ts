/** Rows that hold one JSON document each, newest first: enough wherever nobody searches inside them. */

import { refuseCommand } from "./commands.ts";
import type { Database } from "./database.ts";

export interface DocumentTable<T extends object> {
  list(): T[];
  find(id: string): T | undefined;
  /** Fails with the sentence for a missing one. */
  get(id: string): T;
  put(id: string, record: T): void;
  remove(id: string): boolean;
}

export function createDocumentTable<T extends object>(
  db: Database,
  table: string,
  missing: string,
): DocumentTable<T> {
  // A table's name can't be bound as a parameter and goes into the SQL as it is, so it must be a
  // plain identifier. `key` grows with each new row and gives the order.
  db.exec(
    `CREATE TABLE IF NOT EXISTS ${table} (key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, record TEXT NOT NULL) STRICT`,
  );
  const all = db.prepare<[], { record: string }>(`SELECT record FROM ${table} ORDER BY key DESC`);
  const one = db.prepare<[string], { record: string }>(`SELECT record FROM ${table} WHERE id = ?`);
  // An update keeps the row's `key`, so a changed record stays at its place in the list. Replacing
  // the whole row would move it to the top.
  const store = db.prepare(
    `INSERT INTO ${table} (id, record) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET record = excluded.record`,
  );
  const drop = db.prepare(`DELETE FROM ${table} WHERE id = ?`);

  // Parses anew on each call: a change to the returned object lasts only once it is `put`.
  const find = (id: string) => {
    const row = one.get(id);
    return row && (JSON.parse(row.record) as T);
  };
  return {
    list: () => all.all().map(({ record }) => JSON.parse(record) as T),
    find,
    get(id) {
      const record = find(id);
      if (!record) throw refuseCommand("NOT_FOUND", missing);
      return record;
    },
    put: (id, record) => void store.run(id, JSON.stringify(record)),
    // False when no row had this id.
    remove: (id) => drop.run(id).changes > 0,
  };
}
