/** The runs that this computer made of the account's routines. Each waits here until the service has it. */
import { type Database, migrate } from "#node/database.ts";
import { KEPT_RUNS, type RoutineRun } from "#node/routines/store.ts";

export interface AccountRun extends RoutineRun {
  readonly id: string;
  readonly routineId: string;
  readonly isScheduled: boolean;
  /** Its text stays on this computer. */
  readonly isPrivate: boolean;
}

/**
 * Each run is kept whole as JSON, beside the columns that the queries filter by. A new row gets a
 * higher `key` than those present, so `key` gives the order in which runs were first put.
 */
export function createAccountRunStore(db: Database) {
  migrate(db, "account-routine-runs", [
    `CREATE TABLE account_routine_runs (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, routine_id TEXT NOT NULL,
      is_posted INTEGER NOT NULL DEFAULT 0, run TEXT NOT NULL
    ) STRICT`,
  ]);
  // A second put of the same id replaces only the JSON: the row keeps its place in the order and
  // its `is_posted`.
  const upsert = db.prepare(
    `INSERT INTO account_routine_runs (id, routine_id, run) VALUES (?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET run = excluded.run`,
  );
  // Rows past the newest KEPT_RUNS of the routine go, but only if posted: an unposted one stays
  // however old it is. SQLite takes OFFSET only after a LIMIT, and -1 sets none.
  const trim = db.prepare(
    `DELETE FROM account_routine_runs WHERE is_posted AND key IN (
       SELECT key FROM account_routine_runs WHERE routine_id = ? ORDER BY key DESC LIMIT -1 OFFSET ${KEPT_RUNS})`,
  );
  const selectLatest = db
    .prepare<[string, number], string>(
      "SELECT run FROM account_routine_runs WHERE routine_id = ? ORDER BY key DESC LIMIT ?",
    )
    .pluck();
  const selectUnposted = db
    .prepare<[], string>("SELECT run FROM account_routine_runs WHERE NOT is_posted ORDER BY key")
    .pluck();
  const updatePosted = db.prepare("UPDATE account_routine_runs SET is_posted = 1 WHERE id = ?");
  // Unposted runs go too, and an empty list of ids empties the table.
  const removeOthers = db.prepare(
    "DELETE FROM account_routine_runs WHERE routine_id NOT IN (SELECT value FROM json_each(?))",
  );
  const parseRun = (json: string) => JSON.parse(json) as AccountRun;

  return {
    put(run: AccountRun): void {
      upsert.run(run.id, run.routineId, JSON.stringify(run));
      trim.run(run.routineId);
    },
    listLatest: (routineId: string, limit: number) => selectLatest.all(routineId, limit).map(parseRun),
    listUnposted: () => selectUnposted.all().map(parseRun),
    markPosted: (id: string): void => void updatePosted.run(id),
    keepOnly: (routineIds: readonly string[]): void => void removeOthers.run(JSON.stringify(routineIds)),
  };
}
