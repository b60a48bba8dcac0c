/** All of an account's data as one JSON document, indented by two spaces. Each store adds its own sections. */
import { writeJsonObject } from "#common/writeJson.ts";

/**
 * Lists are written entry by entry. One without a bound is a generator that reads its rows in pages: an open SQLite
 * iterator would block every write while the client downloads.
 */
export type ExportSections = (accountId: string) => Record<string, unknown>;

export function createAccountExport() {
  const sources: ExportSections[] = [];
  return {
    add: (sections: ExportSections): void => void sources.push(sections),

    /** The document in pieces; `head` stands first. */
    write(accountId: string, head: Record<string, unknown>): Generator<string> {
      function* listSections() {
        for (const sections of [() => head, ...sources]) yield* Object.entries(sections(accountId));
      }
      return writeJsonObject(listSections());
    },
  };
}
