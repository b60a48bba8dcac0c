/** All of an account's data as one JSON document, indented by two spaces. Each store adds its own sections. */
import { writeJsonObject } from "#common/writeJson.ts";
import { createYielder } from "#node/yielder.ts";

/**
 * Lists are written entry by entry. One without a bound is a generator that reads its rows in pages: an open SQLite
 * iterator would block every write while the client downloads.
 */
export type ExportSections = (accountId: string) => Record<string, unknown>;

/** An entry of a list that takes long to write, as JSON. */
export type LateEntry = () => Promise<ArrayBuffer>;

const PIECE_BYTES = 512 * 1_024;

export function createAccountExport() {
  const sources: ExportSections[] = [];
  return {
    add: (sections: ExportSections): void => void sources.push(sections),

    /** The document in pieces; `head` stands first. */
    async *write(accountId: string, head: Record<string, unknown>): AsyncGenerator<Uint8Array> {
      function* listSections() {
        for (const sections of [() => head, ...sources]) yield* Object.entries(sections(accountId));
      }
      const yieldIfDue = createYielder();
      for (const piece of writeJsonObject<LateEntry>(listSections())) {
        const bytes = typeof piece === "string" ? Buffer.from(piece) : new Uint8Array(await piece());
        for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
          yield bytes.subarray(at, at + PIECE_BYTES);
          await yieldIfDue();
        }
      }
    },
  };
}
