/**
 * What an account keeps of a kind is often read as a whole, such as its routines or the guidelines for a question. These
 * limits are far above what anybody writes: beyond them, each reading would hold up everybody else.
 */
import type { Database } from "better-sqlite3";
import { refuse } from "../errors.ts";

export const MOST_OF_KIND = 5_000;
const MB = 1_024 * 1_024;
/** What is in a full list can still be switched off or get another date. */
const SMALL_CHANGE = 100;

/** `which` tells an account's rows of one kind, with the same values as the returned check is called with. */
export function createListLimit<Values extends unknown[]>(
  db: Database,
  {
    table,
    content,
    which,
    most = MOST_OF_KIND,
    megabytes = 8,
  }: {
    readonly table: string;
    readonly content: string;
    readonly which: string;
    readonly most?: number;
    readonly megabytes?: number;
  },
) {
  const isFull = db.prepare<Values>(`SELECT 1 FROM ${table} WHERE ${which} LIMIT 1 OFFSET ${most - 1}`);
  const countBytes = db
    .prepare<[...Values, string], number>(
      `SELECT total(octet_length(${content})) FROM ${table} WHERE ${which} AND id != ?`,
    )
    .pluck();
  const sizeOf = db
    .prepare<[...Values, string], number>(
      `SELECT octet_length(${content}) FROM ${table} WHERE ${which} AND id = ?`,
    )
    .pluck();

  /** Refuses what there is no room for. A small text needs no sum: `most` of them fit. */
  return (id: string, bytes: number, ...values: Values): void => {
    const size = sizeOf.get(...values, id);
    const isTooMany = size === undefined && isFull.get(...values);
    const isTooMuch =
      bytes > Math.max((megabytes * MB) / most, (size ?? 0) + SMALL_CHANGE) &&
      bytes + (countBytes.get(...values, id) ?? 0) > megabytes * MB;
    if (isTooMany || isTooMuch)
      throw refuse(409, "too_many", "Your account holds no more of these. Delete some first.");
  };
}
