/** The turns and removals that the account has not got yet. They outlast the daemon, and not the session. */
import { type Database, migrate } from "#node/database.ts";
import type { StoredTurn } from "./record.ts";

export interface UnsentTurn {
  readonly key: number;
  readonly turn: StoredTurn;
  readonly projectId: string | null;
  /** Where the last upload put it among the messages. That upload may have arrived while its reply did not. */
  readonly sentAt: number | null;
}

/** Conversations go by their id at the service. */
export function createOutbox(db: Database) {
  migrate(db, "history-outbox", [
    `CREATE TABLE unsent_turns (
      key INTEGER PRIMARY KEY AUTOINCREMENT, conversation TEXT NOT NULL, turn TEXT NOT NULL, project_id TEXT,
      sent_at INTEGER
    ) STRICT;
    CREATE INDEX unsent_turns_by_conversation ON unsent_turns (conversation);
    CREATE TABLE unsent_removals (conversation TEXT PRIMARY KEY) STRICT`,
  ]);
  const turns = db.prepare<[string], Omit<UnsentTurn, "turn"> & { turn: string }>(
    "SELECT key, turn, project_id AS projectId, sent_at AS sentAt FROM unsent_turns WHERE conversation = ? ORDER BY key",
  );
  const continued = db
    .prepare<[], string>("SELECT conversation FROM unsent_turns GROUP BY 1 ORDER BY min(key)")
    .pluck();
  const removed = db.prepare<[], string>("SELECT conversation FROM unsent_removals").pluck();
  const run = (sql: string, ...values: unknown[]) => void db.prepare(sql).run(...values);

  return {
    addTurn: (id: string, turn: StoredTurn, projectId: string | undefined) =>
      run(
        "INSERT INTO unsent_turns (conversation, turn, project_id) VALUES (?, ?, ?)",
        id,
        JSON.stringify(turn),
        projectId ?? null,
      ),
    listTurns: (id: string): UnsentTurn[] =>
      turns.all(id).map((row) => ({ ...row, turn: JSON.parse(row.turn) })),
    markSent: (key: number, position: number) =>
      run("UPDATE unsent_turns SET sent_at = ? WHERE key = ?", position, key),
    dropTurns(dropped: readonly UnsentTurn[]): void {
      for (const { key } of dropped) run("DELETE FROM unsent_turns WHERE key = ?", key);
    },
    listContinued: (): string[] => continued.all(),

    addRemoval: (id: string) => run("INSERT OR IGNORE INTO unsent_removals VALUES (?)", id),
    dropRemoval: (id: string) => run("DELETE FROM unsent_removals WHERE conversation = ?", id),
    listRemoved: (): string[] => removed.all(),
  };
}

export type Outbox = ReturnType<typeof createOutbox>;
