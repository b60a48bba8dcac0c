/** An account's routines and their runs. What a routine says and what it answered is encrypted at rest. */
import type { FeedbackSignal, InterestTopic, RoutineRunner } from "#common/api/work/routines.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { RoutineDocument } from "#node/routines/document.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createListLimit } from "../../../services/wholeLists.ts";

/**
 * Keeps routines and the records of their runs in two SQLite tables, and adds up the ratings of
 * runs into weighted topics. A routine is stored whole as one encrypted JSON blob; only its id and
 * account also stand in plain columns, so a query can't filter by anything else. A run either
 * passes through `beginRun` and `endRun` or arrives complete through `addFinishedRun`, and both
 * ways trim the routine's history. Ratings and the held flag are plain columns of the run, changed
 * later by its id.
 */
const KEPT_RUNS = 100;
const MOST_ROUTINES = 1_000;
/**
 * Older ratings stay in their rows; `listInterests` just stops counting them.
 */
const SIGNAL_LIFE_MS = 14 * DAY_MS;

export interface StoredRoutine extends RoutineDocument {
  readonly id: string;
  readonly accountId: string;
  readonly enabled: boolean;
  /** As it was written. The first release did not keep it. */
  readonly yaml?: string;
  /** The computer that keeps its schedule. Without one the service does. */
  readonly runner?: RoutineRunner;
  /** When that computer may claim the next run. The service's own runs are jobs of its scheduler. */
  readonly dueAt?: number | undefined;
}

export interface RoutineRunRecord {
  readonly id: string;
  readonly routineId: string;
  readonly accountId: string;
  readonly status: "running" | "success" | "error";
  readonly startedAt: string;
  /** Null when the run was cut off. */
  readonly costCents: number | null;
  /** The output, or why there is none. */
  readonly text: string;
  /** Set while others don't get the output yet. */
  readonly isHeld?: 0 | 1;
}

/**
 * The integer `key` follows the order of insertion, which the lists and the trimming rely on. A
 * run's `sealed` may be null because there is no output while it runs, and none after it was cut
 * off. Runs go with their routine, and routines with their account.
 */
const TABLES = `CREATE TABLE routines (
  key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  sealed BLOB NOT NULL
) STRICT;
CREATE INDEX routines_by_account ON routines (account_id);
CREATE TABLE routine_runs (
  key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, routine_id TEXT NOT NULL REFERENCES routines (id) ON DELETE CASCADE,
  account_id TEXT NOT NULL, status TEXT NOT NULL, started_at TEXT NOT NULL, cost_cents REAL, sealed BLOB,
  signal INTEGER, signalled_at INTEGER
) STRICT;
CREATE INDEX routine_runs_by_routine ON routine_runs (routine_id, key)`;

const RUN_COLUMNS = `id, routine_id AS routineId, account_id AS accountId, status, started_at AS startedAt,
  cost_cents AS costCents, is_held AS isHeld, sealed`;
/**
 * A run as the database gives it, with the output still encrypted. `openRun` turns it into a
 * `RoutineRunRecord`.
 */
type RunRow = Omit<RoutineRunRecord, "text"> & { sealed: Buffer | null };

/** What a rating of the routine's output is about: what it looks up, or else its name. */
export function topicsOf({ inputs, name }: RoutineDocument): string[] {
  // Inputs without a query add nothing, and repeated queries count once: "ai", "rust", "ai" gives
  // ["ai", "rust"]. Without the `Set`, `listInterests` would add the same routine's ratings twice
  // to one topic.
  const queries = inputs.flatMap((input) => ("query" in input ? input.query : []));
  return queries.length > 0 ? [...new Set(queries)] : [name];
}

export function createRoutineStore({ db, now, use }: ServiceContext) {
  const encryption = use(createEncryption);
  // Has to run before the statements below are prepared, since SQLite rejects a statement that
  // names a missing table or column. `is_held` comes from a later step and is not part of
  // `TABLES`.
  migrate(db, "routines", [
    TABLES,
    // The result shows what the account knows, and waits for the user's word before others get it.
    "ALTER TABLE routine_runs ADD COLUMN is_held INTEGER NOT NULL DEFAULT 0",
    "CREATE INDEX rated_routine_runs ON routine_runs (account_id, signalled_at) WHERE signal IS NOT NULL",
  ]);
  const selectAll = db
    .prepare<[string], Buffer>("SELECT sealed FROM routines WHERE account_id = ? ORDER BY key")
    .pluck();
  const selectOne = db
    .prepare<[string, string], Buffer>("SELECT sealed FROM routines WHERE account_id = ? AND id = ?")
    .pluck();
  // An edit replaces the blob in place. The row keeps its `key`, and so its position in `list`,
  // and its runs stay; deleting and inserting again would cascade to them.
  const upsert = db.prepare(
    "INSERT INTO routines (id, account_id, sealed) VALUES (?, ?, ?) ON CONFLICT (id) DO UPDATE SET sealed = excluded.sealed",
  );
  const remove = db.prepare("DELETE FROM routines WHERE id = ?");
  const selectRun = db.prepare<[string, string], RunRow>(
    `SELECT ${RUN_COLUMNS} FROM routine_runs WHERE account_id = ? AND id = ?`,
  );
  // Runs that began at the same time are ordered by `key`, so the later insert comes first.
  const selectRuns = db.prepare<[string, number], RunRow>(
    `SELECT ${RUN_COLUMNS} FROM routine_runs WHERE routine_id = ? AND status != 'running'
     ORDER BY started_at DESC, key DESC LIMIT ?`,
  );
  const insertRun = db.prepare(
    "INSERT INTO routine_runs (id, routine_id, account_id, status, started_at) VALUES (?, ?, ?, 'running', ?)",
  );
  // An id that exists already leaves the old row untouched and reports zero changes, which is how
  // `addFinishedRun` recognises a repeat.
  const insertFinishedRun = db.prepare(
    `INSERT OR IGNORE INTO routine_runs (id, routine_id, account_id, status, started_at, cost_cents, sealed)
     VALUES ($id, $routineId, $accountId, $status, $startedAt, $costCents, $sealed)`,
  );
  const selectLastRun = db.prepare<[string], Pick<RoutineRunRecord, "status" | "startedAt">>(
    `SELECT status, started_at AS startedAt FROM routine_runs WHERE routine_id = ? AND status != 'running'
     ORDER BY started_at DESC, key DESC LIMIT 1`,
  );
  // `RETURNING` hands back the rows it has just changed, so one call of `all` both marks the runs
  // as failed and tells the caller which they were.
  const updateRunning = db.prepare<[], Pick<RoutineRunRecord, "id" | "routineId" | "accountId">>(
    `UPDATE routine_runs SET status = 'error' WHERE status = 'running'
     RETURNING id, routine_id AS routineId, account_id AS accountId`,
  );
  const updateRun = db.prepare("UPDATE routine_runs SET status = ?, cost_cents = ?, sealed = ? WHERE id = ?");
  // `LIMIT -1` means no limit, so everything after the newest 100 is deleted: of 103 runs, the
  // three with the lowest keys go. Running ones count too.
  const trimRuns = db.prepare(
    `DELETE FROM routine_runs WHERE key IN (
       SELECT key FROM routine_runs WHERE routine_id = ? ORDER BY key DESC LIMIT -1 OFFSET ${KEPT_RUNS})`,
  );
  const updateSignal = db.prepare(
    "UPDATE routine_runs SET signal = ?, signalled_at = ? WHERE account_id = ? AND id = ?",
  );
  const clearSignals = db.prepare(
    "UPDATE routine_runs SET signal = NULL, signalled_at = NULL WHERE routine_id IN (SELECT id FROM routines WHERE account_id = ?)",
  );
  // The last condition skips a run that has this value already, so that the number of changes
  // tells `setHeld` whether anything is different.
  const updateHeld = db.prepare(
    "UPDATE routine_runs SET is_held = $isHeld WHERE account_id = $accountId AND id = $id AND is_held != $isHeld",
  );
  // One row for each rated routine. Three thumbs up and one thumbs down within the period give a
  // weight of 2 from 4 signals.
  const sumSignals = db.prepare<[string, number], Omit<InterestTopic, "topic"> & { sealed: Buffer }>(
    `SELECT total(signal) AS weight, count(*) AS signals, routines.sealed FROM routine_runs
     JOIN routines ON routines.id = routine_id
     WHERE routine_runs.account_id = ? AND signal IS NOT NULL AND signalled_at > ?
     GROUP BY routine_id ORDER BY routines.key`,
  );
  const requireRoom = createListLimit<[string]>(db, {
    table: "routines",
    content: "sealed",
    which: "account_id = ?",
    most: MOST_ROUTINES,
    megabytes: 4,
  });

  const list = (accountId: string) =>
    selectAll.all(accountId).map((sealed) => encryption.decryptJson<StoredRoutine>(accountId, sealed));

  function find(accountId: string, id: string): StoredRoutine | undefined {
    const sealed = selectOne.get(accountId, id);
    return sealed && encryption.decryptJson<StoredRoutine>(accountId, sealed);
  }

  // Takes `sealed` out of the row, so the encrypted bytes don't reach callers. The row's own
  // account id is what decrypts the text. A run ended by `failCutOffRuns` has no text, and gets
  // the fixed sentence.
  const openRun = ({ sealed, ...run }: RunRow): RoutineRunRecord => ({
    ...run,
    text: sealed ? encryption.decrypt(run.accountId, sealed) : "The service was stopped during this run.",
  });
  /** The finished ones, the latest first. */
  const listRuns = ({ id }: StoredRoutine, limit: number) => selectRuns.all(id, limit).map(openRun);

  // The routines are decrypted together at the start, but the runs of each are read only when the
  // export asks for the next routine.
  function* exportOf(accountId: string) {
    for (const routine of list(accountId)) yield { ...routine, runs: listRuns(routine, KEPT_RUNS) };
  }
  use(createAccountExport).add((accountId) => ({ routines: exportOf(accountId) }));

  return {
    list,
    find,
    listRuns,
    get(accountId: string, id: string): StoredRoutine {
      const routine = find(accountId, id);
      if (!routine) throw notFound("That routine no longer exists.");
      return routine;
    },
    put(routine: StoredRoutine): void {
      const { id, accountId } = routine;
      const sealed = encryption.encryptJson(accountId, routine);
      // Measures the encrypted form, as that is what gets stored, and comes before the write. Its
      // result is not used, so only an exception can keep the routine out.
      requireRoom(id, sealed.length, accountId);
      upsert.run(id, accountId, sealed);
    },
    remove: ({ id }: StoredRoutine): void => void remove.run(id),

    findRun(accountId: string, id: string): RoutineRunRecord | undefined {
      const row = selectRun.get(accountId, id);
      return row && openRun(row);
    },
    findLastRun: ({ id }: StoredRoutine) => selectLastRun.get(id),
    /** False when the run is known already. */
    addFinishedRun({ text, ...run }: RoutineRunRecord): boolean {
      // `sealed` takes the place of `text`, which is left out of the parameters, so the plain
      // output is not written.
      const { changes } = insertFinishedRun.run({ ...run, sealed: encryption.encrypt(run.accountId, text) });
      trimRuns.run(run.routineId);
      return changes > 0;
    },
    beginRun({ id, accountId }: StoredRoutine, runId: string): void {
      // The row exists from the start of the run, without cost or output. `endRun` fills them in,
      // or `failCutOffRuns` marks the run after a restart.
      insertRun.run(runId, id, accountId, isoDate(now()));
      trimRuns.run(id);
    },
    /** For the start of the service: runs live in the process, so those of an earlier one were cut off. */
    failCutOffRuns: () => updateRunning.all(),
    /** The routine may have been deleted meanwhile. */
    endRun({
      id,
      accountId,
      status,
      costCents,
      text,
    }: Omit<RoutineRunRecord, "routineId" | "startedAt">): void {
      // A deleted routine takes its runs along, and then there is nothing to finish. This lookup
      // is also what ties the run to the account, because `updateRun` matches by id alone.
      if (selectRun.get(accountId, id))
        updateRun.run(status, costCents, encryption.encrypt(accountId, text), id);
    },

    /** False when it was so already, or the run has gone. */
    setHeld: (accountId: string, id: string, isHeld: boolean): boolean =>
      updateHeld.run({ accountId, id, isHeld: Number(isHeld) }).changes > 0,

    /** A second rating of a run replaces the first. */
    rate(accountId: string, runId: string, signal: FeedbackSignal): void {
      // Stored as 1 or -1, so that a plain sum gives the weight. A run of another account changes
      // no row and looks like one that doesn't exist.
      if (updateSignal.run(signal === "thumbs_up" ? 1 : -1, now(), accountId, runId).changes === 0)
        throw notFound();
    },
    forgetRatings: (accountId: string): void => void clearSignals.run(accountId),
    /** The most liked first. */
    listInterests(accountId: string): InterestTopic[] {
      // Each topic of a routine gets that routine's full sum. If one routine with "ai" and "rust"
      // weighs 2, and another with only "ai" weighs -1, "rust" ends at 2 and "ai" at 1.
      const interests = new Map<string, InterestTopic>();
      for (const { sealed, ...sum } of sumSignals.all(accountId, now() - SIGNAL_LIFE_MS))
        for (const topic of topicsOf(encryption.decryptJson<StoredRoutine>(accountId, sealed))) {
          const { weight = 0, signals = 0 } = interests.get(topic) ?? {};
          interests.set(topic, { topic, weight: weight + sum.weight, signals: signals + sum.signals });
        }
      // Topics of equal weight keep the order in which they were first met, that of the routines.
      // Disliked topics stay in the list, with a negative weight.
      return [...interests.values()].sort((a, b) => b.weight - a.weight);
    },
  };
}
