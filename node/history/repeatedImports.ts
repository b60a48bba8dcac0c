/**
 * Which imports repeat what the account's copies have. Such an import is not listed beside its copy, and goes with it when
 * the user removes that for good.
 */
import { type Database, migrate } from "../database.ts";
import type { Conversation } from "./conversation.ts";
import { leaveOutKnown } from "./knownMessages.ts";

/** Under which names this computer may have imported what its copy of an account's conversation holds. */
const IMPORTS = `
  CREATE TABLE imports_of_copies (
    copy TEXT NOT NULL,
    id TEXT NOT NULL,
    is_repeated INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (copy, id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX imports_of_copies_by_id ON imports_of_copies (id);
`;

/** False for an import of which the account's copy has had every message. It is there again once that copy is gone. */
export const IS_LISTED =
  "NOT EXISTS (SELECT 1 FROM imports_of_copies WHERE id = conversations.id AND is_repeated)";

/** Works on the tables of the history. */
export function createRepeatedImports(db: Database, get: (id: string) => Conversation | undefined) {
  migrate(db, "history-imports", [IMPORTS]);
  const hasMessages = db.prepare("SELECT 1 FROM messages WHERE conversation = ? LIMIT 1");
  /** A backup is there to bring back what was removed. */
  const selectImports = db
    .prepare<[string], string>(
      "SELECT id FROM imports_of_copies WHERE copy = ? AND instr(id, 'backup:') <> 1",
    )
    .pluck();
  const selectRepeated = db
    .prepare<[string], string>(
      "SELECT id FROM imports_of_copies WHERE is_repeated AND copy IN (SELECT value FROM json_each(?))",
    )
    .pluck();
  const listRepeated = (copies: readonly string[]): string[] => selectRepeated.all(JSON.stringify(copies));

  /** Finds out whether the account's copies have every message of an import. */
  function compareWithCopies(id: string): void {
    const copies = db.prepare<[string], string>("SELECT copy FROM imports_of_copies WHERE id = ?").pluck();
    for (const copy of copies.all(id)) {
      const own = get(id)?.messages ?? [];
      const isRepeated = own.length > 0 && leaveOutKnown(own, get(copy)?.messages ?? []).length === 0;
      db.prepare("UPDATE imports_of_copies SET is_repeated = ? WHERE copy = ? AND id = ?").run(
        ...[Number(isRepeated), copy, id],
      );
    }
  }

  return {
    compareWithCopies,
    /**
     * Tells by which ids an import may have brought here what a copy of the account's holds. What the account takes out of a
     * conversation later does not bring up the import again. Only where it has encrypted all of it, the import alone can be
     * read here.
     */
    nameImports: db.transaction((copy: string, ids: readonly string[]) => {
      if (!hasMessages.get(copy))
        db.prepare("UPDATE imports_of_copies SET is_repeated = 0 WHERE copy = ?").run(copy);
      const repeated = listRepeated([copy]);
      for (const id of ids) {
        db.prepare("INSERT OR IGNORE INTO imports_of_copies (copy, id) VALUES (?, ?)").run(copy, id);
        if (!repeated.includes(id)) compareWithCopies(id);
      }
    }) as (copy: string, ids: readonly string[]) => void,

    /** An import that goes on is more than its copy. */
    listAgain: (id: string): void =>
      void db.prepare("UPDATE imports_of_copies SET is_repeated = 0 WHERE id = ?").run(id),

    listImportsOf: (copy: string): string[] => selectImports.all(copy),
    listRepeated,
    forgetCopies: (ids: readonly string[]): void =>
      void db
        .prepare("DELETE FROM imports_of_copies WHERE copy IN (SELECT value FROM json_each(?))")
        .run(JSON.stringify(ids)),
  };
}
