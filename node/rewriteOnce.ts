/**
 * Brings stored rows into a new form while everything else goes on, the newest first. What is left stands in the database,
 * so a restart goes on with it; rows that are stored meanwhile have the new form already.
 */
import { type Database, migrate } from "./database.ts";
import { createPoliteYielder } from "./yielder.ts";

/** So long others wait at most. */
const LONGEST_STRETCH_MS = 10;

export interface Rewriting {
  /** Names the change: each runs once. */
  readonly name: string;
  readonly table: string;
  readonly rewrite: (key: number) => void;
}

export async function rewriteOnce(db: Database, { name, table, rewrite }: Rewriting): Promise<void> {
  migrate(db, "rewritings", [
    "CREATE TABLE rewritings (name TEXT PRIMARY KEY, below INTEGER NOT NULL) STRICT",
  ]);
  db.prepare(
    `INSERT OR IGNORE INTO rewritings VALUES (?, (SELECT coalesce(max(key), 0) + 1 FROM ${table}))`,
  ).run(name);
  const readBelow = db.prepare<[string], number>("SELECT below FROM rewritings WHERE name = ?").pluck();
  const findNext = db
    .prepare<[number], number>(`SELECT key FROM ${table} WHERE key < ? ORDER BY key DESC LIMIT 1`)
    .pluck();
  const saveBelow = db.prepare("UPDATE rewritings SET below = ? WHERE name = ?");

  /** Whether some are left. */
  const rewriteSome = db.transaction((): boolean => {
    const since = performance.now();
    let below = readBelow.get(name) ?? 0;
    if (below === 0) return false;
    while (below > 0 && performance.now() - since < LONGEST_STRETCH_MS) {
      below = findNext.get(below) ?? 0;
      if (below > 0) rewrite(below);
    }
    saveBelow.run(below, name);
    return below > 0;
  });
  const yieldIfDue = createPoliteYielder();
  while (db.open && rewriteSome.immediate()) await yieldIfDue();
}
