/**
 * Deletions of any size, a few rows at a time: one statement would keep everybody waiting until all of it is overwritten,
 * and the database's log would take as much room on the disk again.
 */
import { HOUR_MS } from "#common/periods.ts";
import { isDiskFull, messageOf } from "#node/errors.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";
import { createDiskReserve } from "./diskReserve.ts";

const MOST_ROWS = 2_000;
/** One statement holds up everybody else. How many rows it may change follows from how long the last one took. */
const STRETCH_MS = 20;

/** Any number of rows can hang on one row of these. */
const HOLDERS = ["projects", "work_items", "spaces", "rooms", "whiteboards", "social_groups"];
/** So many of them are emptied at a time: a search through all of them for each few rows would never come to an end. */
const MOST_HOLDERS = 100;
/** These go with their holder: without members it would end at once, with all that is in it. */
const MEMBERSHIPS = ["space_members", "whiteboard_participants", "social_group_members"];

interface Reference {
  readonly table: string;
  readonly column: string;
  readonly target: string | null;
}

export function createGradualDeletion({ config, use }: ServiceContext) {
  const reserve = use(createDiskReserve);

  /** Repeats a change until it finds no row any more, or may not go on. It gets the most rows that it may change. */
  return async function repeat(
    changeSome: (rows: number) => number,
    mayGoOn: () => boolean,
    yieldIfDue = createYielder(),
  ): Promise<void> {
    for (let rows = 1; mayGoOn(); ) {
      const started = performance.now();
      try {
        if (changeSome(rows) === 0) return;
      } catch (failure) {
        // What is deleted makes room in the database, but has to pass through its log.
        if (!isDiskFull(failure)) throw failure;
        if (rows === 1 && !reserve.release()) throw failure;
        rows = 1;
        await config.writeBack?.();
        continue;
      }
      const change = Math.min(STRETCH_MS / (performance.now() - started), 2);
      rows = Math.round(Math.min(Math.max(rows * change, 1), MOST_ROWS));
      await yieldIfDue();
    }
  };
}

/** Deletes what has reached its age, now and every hour. `what` names it where that fails. */
export function createExpiry({ db, log, use, onClose }: ServiceContext) {
  const repeat = use(createGradualDeletion);
  return (what: string, deleteSome: (rows: number) => number): void => {
    const sweep = () =>
      void repeat(deleteSome, () => db.open).catch((failure) =>
        log(`${what} are not deleted yet: ${messageOf(failure)}`),
      );
    sweep();
    const sweeper = setInterval(sweep, HOUR_MS).unref();
    onClose(() => clearInterval(sweeper));
  };
}

/** Deletes rows with all that hangs on them, which goes first. */
export function createDeepDeletion({ db, use }: ServiceContext) {
  const repeat = use(createGradualDeletion);
  const hasRowId = db.prepare<[string]>("SELECT 1 FROM pragma_table_list WHERE name = ? AND wr = 0");
  const selectKey = db
    .prepare<[string], string>("SELECT name FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk")
    .pluck();
  const selectReferences = db.prepare<[string], Reference>(
    `SELECT name AS "table", "from" AS "column", "to" AS target
     FROM sqlite_schema JOIN pragma_foreign_key_list(name)
     WHERE type = 'table' AND "table" = ? AND on_delete = 'CASCADE'`,
  );
  const keyOf = (table: string) => selectKey.all(table).join(", ");

  return function openDeletion(mayGoOn = () => db.open) {
    const yieldIfDue = createYielder();

    async function deleteAlone(table: string, condition: string, parameters: object): Promise<void> {
      if (!mayGoOn()) return;
      const key = hasRowId.get(table) ? "rowid" : keyOf(table);
      const deleteSome = db.prepare<object>(
        `DELETE FROM ${table} WHERE (${key}) IN (SELECT ${key} FROM ${table} WHERE ${condition} LIMIT $rows)`,
      );
      await repeat((rows) => deleteSome.run({ ...parameters, rows }).changes, mayGoOn, yieldIfDue);
    }

    /** Only what hangs on the rows for which the condition holds. */
    async function deleteBelow(table: string, condition: string, parameters: object): Promise<void> {
      const key = keyOf(table);
      for (const { table: below, column, target } of selectReferences.all(table)) {
        if (MEMBERSHIPS.includes(below)) continue;
        const holders = `SELECT ${target ?? key} FROM ${table} WHERE ${condition}`;
        await deleteRows(below, `${column} IN (${holders})`, parameters);
      }
    }

    async function deleteRows(table: string, condition: string, parameters: object): Promise<void> {
      if (!HOLDERS.includes(table)) return deleteAlone(table, condition, parameters);
      while (mayGoOn()) {
        // A row's number is given to another one once it is gone, and its id never.
        const ids = db
          .prepare<object, string>(`SELECT id FROM ${table} WHERE ${condition} LIMIT ${MOST_HOLDERS}`)
          .pluck()
          .all(parameters);
        if (ids.length === 0) return;
        const chosen = ["id IN (SELECT value FROM json_each($ids))", { ids: JSON.stringify(ids) }] as const;
        await deleteBelow(table, ...chosen);
        await deleteAlone(table, ...chosen);
      }
    }

    return { deleteRows, deleteBelow };
  };
}
