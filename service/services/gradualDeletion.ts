/**
 * Deletions of any size, a few rows at a time: one statement would keep everybody waiting until all of it is overwritten,
 * and the database's log would take as much room on the disk again.
 */
import type { Database } from "#node/database.ts";
import { isDiskFull } from "#node/errors.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";
import { createDiskReserve } from "./diskReserve.ts";

const MOST_ROWS = 2_000;
/** One statement holds up everybody else. How many rows it may change follows from how long the last one took. */
const STRETCH_MS = 20;

/** Any number of rows can hang on one row of these. */
const HOLDERS = ["projects", "work_items", "spaces", "rooms", "whiteboards", "social_groups"];
/** These go with their holder: without members it would end at once, with all that is in it. */
const MEMBERSHIPS = ["space_members", "whiteboard_participants", "social_group_members"];

interface Reference {
  readonly table: string;
  readonly column: string;
  readonly target: string | null;
}

/**
 * The statements that delete the rows of a table for which the condition holds, with what hangs on them first. Each takes
 * the condition's own parameters and `$rows`. `createDeepDeletion` runs them.
 */
export function listDeletions(db: Database, table: string, condition: string): string[] {
  const keyOf = (name: string) =>
    db
      .prepare<[string], string>("SELECT name FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk")
      .pluck()
      .all(name)
      .join(", ");
  const hasRowId = db.prepare("SELECT 1 FROM pragma_table_list WHERE name = ? AND wr = 0").get(table);
  const key = hasRowId ? "rowid" : keyOf(table);
  const references = HOLDERS.includes(table)
    ? db
        .prepare<[string], Reference>(
          `SELECT name AS "table", "from" AS "column", "to" AS target
           FROM sqlite_schema JOIN pragma_foreign_key_list(name)
           WHERE type = 'table' AND "table" = ? AND on_delete = 'CASCADE'`,
        )
        .all(table)
        .filter((reference) => !MEMBERSHIPS.includes(reference.table))
    : [];
  return [
    ...references.flatMap(({ table: below, column, target }) =>
      listDeletions(
        db,
        below,
        `${column} IN (SELECT ${target ?? keyOf(table)} FROM ${table} WHERE ${condition})`,
      ),
    ),
    `DELETE FROM ${table} WHERE (${key}) IN (SELECT ${key} FROM ${table} WHERE ${condition} LIMIT $rows)`,
  ];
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

/** Runs the statements of `listDeletions`, with the parameters of their condition. */
export function createDeepDeletion({ db, use }: ServiceContext) {
  const repeat = use(createGradualDeletion);

  return async function deleteBy(
    deletions: readonly string[],
    parameters: object,
    mayGoOn = () => db.open,
  ): Promise<void> {
    for (const deletion of deletions) {
      const deleteSome = db.prepare<object>(deletion);
      await repeat((rows) => deleteSome.run({ ...parameters, rows }).changes, mayGoOn);
    }
  };
}
