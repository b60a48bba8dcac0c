/** What has changed in an account's history since a computer last asked, removals included. */
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";

/** Follows the table of conversations. An id stands here once, with the number of its latest change. */
export function createChangeLog(db: ServiceContext["db"]) {
  migrate(db, "conversation-changes", [
    `CREATE TABLE conversation_changes (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, id TEXT NOT NULL, sequence INTEGER NOT NULL,
      PRIMARY KEY (account_id, id)
    ) STRICT, WITHOUT ROWID;
    CREATE UNIQUE INDEX conversation_changes_in_order ON conversation_changes (account_id, sequence);
    INSERT INTO conversation_changes SELECT account_id, id, key FROM conversations`,
  ]);
  const put = db.prepare(
    `INSERT OR REPLACE INTO conversation_changes
     SELECT $accountId, $id, coalesce(max(sequence), 0) + 1 FROM conversation_changes WHERE account_id = $accountId`,
  );
  const after = db.prepare<[string, number, number], { id: string; sequence: number }>(
    "SELECT id, sequence FROM conversation_changes WHERE account_id = ? AND sequence > ? ORDER BY sequence LIMIT ?",
  );
  const latest = db
    .prepare<[string], number>(
      "SELECT coalesce(max(sequence), 0) FROM conversation_changes WHERE account_id = ?",
    )
    .pluck();
  const select = db.prepare("SELECT 1 FROM conversation_changes WHERE account_id = ? AND id = ?");
  return {
    /** Whether there is such a conversation, or was one that has been removed. */
    knows: (accountId: string, id: string) => select.get(accountId, id) !== undefined,
    latest: (accountId: string): number => latest.get(accountId) ?? 0,
    record: (accountId: string, id: string) => void put.run({ accountId, id }),
    /** The oldest change first. An id without a conversation was removed. */
    listSince: (accountId: string, sequence: number, limit: number) => after.all(accountId, sequence, limit),
  };
}
