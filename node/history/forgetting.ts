/**
 * Conversations that the user has removed. They are gone from everything at once; their words leave the disk behind
 * that, piece by piece, so that the daemon goes on answering. What one daemon does not finish, the next one does.
 */

import { type Database, emptyLog, mergeSearchIndex } from "../database.ts";
import { sha256Hex } from "../sha256Hex.ts";
import { createPoliteYielder } from "../yielder.ts";

/** Works on the tables of the history. */
export function createForgetting(db: Database) {
  db.exec(`
    DROP TABLE IF EXISTS removed_conversations;
    -- Those whose messages are still on the disk.
    CREATE TABLE IF NOT EXISTS unwiped_conversations (id TEXT PRIMARY KEY) STRICT;
    -- Those that were removed one by one, and that an older export is not to bring back.
    CREATE TABLE IF NOT EXISTS unwanted_conversations (id_hash TEXT PRIMARY KEY) STRICT;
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

  async function wipeRest(): Promise<void> {
    const next = db.prepare<[], string>("SELECT id FROM unwiped_conversations LIMIT 1").pluck();
    const first = next.get();
    const yieldIfDue = createPoliteYielder();
    for (let id = first; id !== undefined; id = db.open ? next.get() : undefined) {
      wipe(id);
      await yieldIfDue();
    }
    if (first === undefined) return;
    await mergeSearchIndex(db, "message_index", yieldIfDue);
    emptyLog(db);
  }

  const welcome = db.prepare("DELETE FROM unwanted_conversations WHERE id_hash = ?");

  let underway: Promise<void> | undefined;
  let isAsked = false;
  async function wipeWhileAsked(): Promise<void> {
    try {
      while (isAsked && db.open) {
        isAsked = false;
        await wipeRest();
      }
    } finally {
      underway = undefined;
    }
  }

  return {
    remove,
    /** At once, for a conversation that goes on although its beginning was removed. */
    beginAnew(id: string): void {
      welcome.run(sha256Hex(id));
      wipe(id);
    },
    keepOut: (id: string): void =>
      void db.prepare("INSERT OR IGNORE INTO unwanted_conversations VALUES (?)").run(sha256Hex(id)),
    isKeptOut: (id: string): boolean =>
      db.prepare("SELECT 1 FROM unwanted_conversations WHERE id_hash = ?").get(sha256Hex(id)) !== undefined,
    /** Once at a time: a history that is removed in hundreds of pieces would else leave the daemon no moment to answer. */
    wipeAll(): Promise<void> {
      isAsked = true;
      underway ??= wipeWhileAsked();
      return underway;
    },
  };
}
