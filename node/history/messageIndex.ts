/** The full-text index of the history's messages, and what still has to get into it. */
import { FOLDING } from "#common/foldText.ts";
import type { Database } from "../database.ts";
import { rewriteOnce } from "../rewriteOnce.ts";
import { createPoliteYielder } from "../yielder.ts";
import { toIndexed } from "./searchTerms.ts";

/** A condition on a row of `messages`. Imported ones get into the index behind the import. */
export const IS_SEARCHABLE = `(EXISTS (SELECT 1 FROM message_index WHERE rowid = messages.key)
  OR EXISTS (SELECT 1 FROM conversations WHERE id = messages.conversation AND indexed = 0))`;

/** Works on the tables of the history. */
export function createMessageIndex(db: Database) {
  db.function("to_indexed", { deterministic: true }, (text) => toIndexed(String(text)));
  const index = db.prepare("INSERT INTO message_index (rowid, content) VALUES (?, to_indexed(?))");
  const indexAnew = db.prepare(
    `INSERT OR REPLACE INTO message_index (rowid, content) SELECT key, to_indexed(content) FROM messages
     WHERE key = ? AND EXISTS (SELECT 1 FROM message_index WHERE rowid = messages.key)
     AND to_indexed(content) <> lower(content)`,
  );
  function indexImported(id: unknown): void {
    db.prepare(
      "INSERT INTO message_index (rowid, content) SELECT key, to_indexed(content) FROM messages WHERE conversation = ?",
    ).run(id);
    db.prepare("UPDATE conversations SET indexed = 1 WHERE id = ?").run(id);
  }

  /** A few at a time: each change of the index costs something of its own. */
  const indexSome = db.transaction((): number => {
    const ids = db.prepare("SELECT id FROM conversations WHERE indexed = 0 LIMIT 25").pluck().all();
    for (const id of ids) indexImported(id);
    return ids.length;
  });

  return {
    /** One message, by its row. */
    add: (key: number | bigint, content: string): void => void index.run(key, content),
    addConversation: indexImported,

    /** Earlier versions knew words by their accents, and cut them at vowel signs. For the daemon, which has the time. */
    renewIndex: (): Promise<void> =>
      rewriteOnce(db, {
        name: `fold-messages-${FOLDING}`,
        table: "messages",
        rewrite: (key) => void indexAnew.run(key),
      }),

    /** Makes imported conversations searchable; answers how many were new. Others are served in between. */
    async indexNew(): Promise<number> {
      // Other programs wait for the same database, which takes one write at a time.
      const yieldIfDue = createPoliteYielder();
      let total = 0;
      for (let some = indexSome.immediate(); some > 0; some = indexSome.immediate()) {
        total += some;
        await yieldIfDue();
      }
      return total;
    },
  };
}
