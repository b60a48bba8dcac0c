/** All of an account's data as one JSON document, indented by two spaces. Each store adds its own sections. */
import type { Database } from "better-sqlite3";
import { writeJsonObject } from "#common/writeJson.ts";
import type { ServiceContext } from "../context.ts";
import { createLoopTurns, STRETCH_MS } from "../loopTurns.ts";
import { type Arrival, createByteRoom, streamInRoom } from "./byteRoom.ts";

/**
 * Lists are written entry by entry. One without a bound is a generator that reads its rows in pages: an open SQLite
 * iterator would block every write while the client downloads.
 */
export type ExportSections = (accountId: string) => Record<string, unknown>;

/** An entry of a list that takes long to write, as JSON. */
export type LateEntry = () => Promise<ArrayBuffer>;

/** An account's rows one by one: of what nobody limits there can be gigabytes, and a client may take hours to read them. */
export function createRowReader<Row extends object>(db: Database, table: string, columns: string) {
  const selectKeys = db
    .prepare<[string], number>(`SELECT rowid FROM ${table} WHERE account_id = ? ORDER BY rowid`)
    .pluck();
  const selectRow = db.prepare<[number, string], Row>(
    `SELECT ${columns} FROM ${table} WHERE rowid = ? AND account_id = ?`,
  );
  return function* readRows(accountId: string): Generator<Row> {
    for (const key of selectKeys.all(accountId)) {
      const row = selectRow.get(key, accountId);
      // It may be gone by now.
      if (row) yield row;
    }
  };
}

const PIECE_BYTES = 512 * 1_024;
const LARGEST_ENTRY = 64 * 1_024 * 1_024;

export function createAccountExport({ use }: ServiceContext) {
  const [byteRoom, turns] = [use(createByteRoom), use(createLoopTurns)];
  const sources: ExportSections[] = [];

  /** Whoever downloads many and reads none would fill the memory. */
  async function* writeInRoom(accountId: string, write: LateEntry): AsyncGenerator<Uint8Array> {
    const departure: Arrival = {};
    const release = await byteRoom.enter(accountId, LARGEST_ENTRY, departure);
    try {
      yield* streamInRoom(await write(), { departure, release });
    } finally {
      release();
    }
  }

  return {
    add: (sections: ExportSections): void => void sources.push(sections),

    /** The document in pieces; `head` stands first. */
    async *write(accountId: string, head: Record<string, unknown>): AsyncGenerator<Uint8Array> {
      function* listSections() {
        for (const sections of [() => head, ...sources]) yield* Object.entries(sections(accountId));
      }
      let since = performance.now();
      for (const piece of writeJsonObject<LateEntry>(listSections())) {
        if (typeof piece !== "string") {
          yield* writeInRoom(accountId, piece);
          continue;
        }
        const bytes = Buffer.from(piece);
        for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
          yield bytes.subarray(at, at + PIECE_BYTES);
          if (performance.now() - since < STRETCH_MS) continue;
          // Many exports of one account would else go on in each turn of the loop, and hold up everybody for seconds.
          await turns.take(accountId);
          since = performance.now();
        }
      }
    },
  };
}
