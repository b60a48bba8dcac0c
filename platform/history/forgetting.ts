/**
 * Conversations that the user has removed. They are gone from everything at once; their words leave the disk behind
 * that, piece by piece, so that the daemon goes on answering. What one daemon does not finish, the next one does.
 */
import { createYielder } from "../../core/shared/yielder.ts";
import type { Database } from "../database.ts";

/** How many pages of the search index are rewritten in one go. */
const MERGED_PAGES = 64;

/** Works on the tables of the history. */
export function createForgetting(db: Database) {
  db.exec(`
    DROP TABLE IF EXISTS removed_conversations;
    -- Those whose messages are still on the disk.
    CREATE TABLE IF NOT EXISTS unwiped_conversations (id TEXT PRIMARY KEY) STRICT;
  `);

  const each = "SELECT value FROM json_each(?)";
  const remove = db.transaction((ids: readonly string[]) => {
    for (const change of [
      `DELETE FROM conversations WHERE id IN (${each})`,
      `INSERT OR IGNORE INTO unwiped_conversations ${each}`,
    ])
      db.prepare(change).run(JSON.stringify(ids));
  }) as (ids: readonly string[]) => void;

  const wipe = db.transaction((id: string) => {
    if (db.prepare("DELETE FROM unwiped_conversations WHERE id = ?").run(id).changes === 0) return;
    for (const change of [
      "DELETE FROM message_index WHERE rowid IN (SELECT key FROM messages WHERE conversation = ?)",
      "DELETE FROM messages WHERE conversation = ?",
    ])
      db.prepare(change).run(id);
  }) as (id: string) => void;

  /** Merges the whole search index: only that takes the words of deleted messages out of it. */
  async function rewriteIndex(yieldIfDue: () => Promise<void>): Promise<void> {
    const merge = db.prepare("INSERT INTO message_index (message_index, rank) VALUES ('merge', ?)");
    const changes = db.prepare<[], number>("SELECT total_changes()").pluck();
    // A negative number begins to merge everything, the next ones go on with it.
    for (let pages = -MERGED_PAGES; db.open; pages = MERGED_PAGES) {
      const before = changes.get() ?? 0;
      merge.run(pages);
      if ((changes.get() ?? 0) - before < 2) return;
      await yieldIfDue();
    }
  }

  return {
    remove,
    /** At once, for a conversation that goes on although its beginning was removed. */
    wipe,
    async wipeAll(): Promise<void> {
      const next = db.prepare<[], string>("SELECT id FROM unwiped_conversations LIMIT 1").pluck();
      const first = next.get();
      const yieldIfDue = createYielder();
      for (let id = first; id !== undefined; id = db.open ? next.get() : undefined) {
        wipe(id);
        await yieldIfDue();
      }
      if (first === undefined) return;
      await rewriteIndex(yieldIfDue);
      // The log beside the database may not keep the words either.
      if (db.open) db.pragma("wal_checkpoint(TRUNCATE)");
    },
  };
}
