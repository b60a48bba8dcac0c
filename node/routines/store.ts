/** The routines that lie on this computer alone, and what became of their runs. The command-line tool adds to the same store. */
import { randomUUID } from "node:crypto";
import { isoDate } from "../commands.ts";
import type { Database } from "../database.ts";
import { createDocumentTable } from "../documentTable.ts";
import { localTimeZone, nextRun, parseRoutine, type RoutineDocument } from "./document.ts";

/** A model on this computer, of that name if it has one. */
export interface AnsweredHere {
  readonly model?: string;
}

export interface Routine extends RoutineDocument {
  readonly id: string;
  readonly enabled: boolean;
  readonly nextRunAt?: string;
  readonly lastRunAt?: string;
  readonly lastStatus?: "success" | "error";
  /** It was enabled by somebody whom a model on this computer answers, and goes on with it. */
  readonly answeredHere?: AnsweredHere | undefined;
  /** Since when its run is under way. */
  readonly runningSince?: string;
  readonly updatedAt: string;
  /** As it was written. */
  readonly yaml: string;
}

export interface RoutineRun {
  readonly startedAt: string;
  readonly status: "success" | "error";
  readonly costCents: number;
  readonly output: string;
  readonly errorMessage: string;
  readonly toolChain: readonly ToolChainStep[];
  /** The account that was signed in then, whose conversations it may have read. */
  readonly owner?: string;
}

/** One call of a model in a run. */
export interface ToolChainStep {
  readonly stepId: string;
  readonly role: "executor";
  readonly vendor: string;
  readonly model: string;
  readonly actionName: string;
  readonly status: "completed";
  readonly summary: string;
}

export const KEPT_RUNS = 100;

export type RoutineStore = ReturnType<typeof createRoutineStore>;

export function createRoutineStore({ db, now }: { db: Database; now: () => number }) {
  const routines = createDocumentTable<Routine>(db, "routines", "That routine no longer exists.");
  db.exec(`CREATE TABLE IF NOT EXISTS routine_runs (
    key INTEGER PRIMARY KEY, routine_id TEXT NOT NULL, run TEXT NOT NULL
  ) STRICT; CREATE INDEX IF NOT EXISTS routine_runs_by_routine ON routine_runs (routine_id, key)`);
  const runsOf = db
    .prepare<[string, number], string>(
      "SELECT run FROM routine_runs WHERE routine_id = ? ORDER BY key DESC LIMIT ?",
    )
    .pluck();

  const findVersionOf = ({ dwpId }: Pick<RoutineDocument, "dwpId">) =>
    routines.list().find((known) => known.dwpId === dwpId);

  return {
    findVersionOf,
    list: routines.list,
    get: routines.get,
    find: routines.find,
    put: (routine: Routine) => routines.put(routine.id, routine),

    /** A document that is known already takes the place of its earlier version. A new one waits to be enabled. */
    add(yaml: string): Routine {
      // A new version keeps the hour, also while its user travels.
      const document = parseRoutine(yaml, (dwpId) => findVersionOf({ dwpId })?.timezone ?? localTimeZone());
      const known = findVersionOf(document);
      const enabled = known?.enabled ?? false;
      const next = enabled ? nextRun(document.schedule, document.timezone, now()) : undefined;
      const routine: Routine = {
        ...document,
        id: known?.id ?? randomUUID(),
        enabled,
        ...(next && { nextRunAt: next }),
        ...(known?.answeredHere && { answeredHere: known.answeredHere }),
        ...(known?.lastRunAt && { lastRunAt: known.lastRunAt }),
        ...(known?.lastStatus && { lastStatus: known.lastStatus }),
        updatedAt: isoDate(now()),
        yaml,
      };
      routines.put(routine.id, routine);
      return routine;
    },

    remove: db.transaction((id) => {
      db.prepare("DELETE FROM routine_runs WHERE routine_id = ?").run(id);
      return routines.remove(id);
    }) as (id: string) => boolean,

    runs: (id: string, limit: number) => runsOf.all(id, limit).map((run) => JSON.parse(run) as RoutineRun),

    addRun: db.transaction((id, run) => {
      db.prepare("INSERT INTO routine_runs (routine_id, run) VALUES (?, ?)").run(id, JSON.stringify(run));
      db.prepare(
        `DELETE FROM routine_runs WHERE routine_id = ? AND key NOT IN
           (SELECT key FROM routine_runs WHERE routine_id = ? ORDER BY key DESC LIMIT ${KEPT_RUNS})`,
      ).run(id, id);
    }) as (id: string, run: RoutineRun) => void,
  };
}
