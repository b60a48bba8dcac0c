/** Small settings of the daemon, one JSON value under each name. */
import type { Database } from "#node/database.ts";

export interface Documents {
  /**
   * Nothing checks the parsed value against T, so the caller vouches for it. The fallback stands
   * in only for a name without a row: a stored null comes back as null.
   */
  get<T>(name: string, fallback: T): T;
  set(name: string, value: unknown): void;
}

export function createDocuments(db: Database): Documents {
  db.exec("CREATE TABLE IF NOT EXISTS documents (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT");
  const read = db.prepare<[string], { value: string }>("SELECT value FROM documents WHERE name = ?");
  // The whole value is replaced, so whoever changes one field must write the others along with it.
  const write = db.prepare("INSERT OR REPLACE INTO documents (name, value) VALUES (?, ?)");
  return {
    get: (name, fallback) => {
      const row = read.get(name);
      return row ? JSON.parse(row.value) : fallback;
    },
    set: (name, value) => void write.run(name, JSON.stringify(value)),
  };
}
