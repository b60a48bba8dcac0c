/**
 * The shares that an account has made of its conversations, and of single answers by a public link. Each goes with its
 * conversation.
 */
import { randomUUID } from "node:crypto";
import type { ConversationShare } from "#common/api/history.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../../services/accountExport.ts";
import { createConversations } from "../../services/conversations/conversations.ts";

interface ShareFilter {
  readonly limit: number;
  readonly mode?: string | undefined;
  readonly target_type?: string | undefined;
}

export function createConversationShares({ db, now, use }: ServiceContext) {
  const conversations = use(createConversations);
  migrate(db, "shares", [
    `CREATE TABLE IF NOT EXISTS shared_conversations (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, iv TEXT NOT NULL,
    auth_tag TEXT NOT NULL, tool TEXT, ciphertext BLOB NOT NULL, created_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS share_receipts (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, receipt TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT`,
    `ALTER TABLE share_receipts ADD COLUMN conversation_id TEXT;
    CREATE INDEX share_receipts_by_conversation ON share_receipts (account_id, conversation_id)`,
  ]);
  const insert = db.prepare("INSERT INTO conversation_shares VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  const drops = ["conversation_shares", "share_receipts"].map((table) =>
    db.prepare(`DELETE FROM ${table} WHERE account_id = ? AND id = ?`),
  );
  const select = db.prepare<[object], Omit<ConversationShare, "created_at"> & { created_at: number }>(
    `SELECT id, mode, target_type, target_id, note, created_at FROM (
       SELECT id, account_id, mode, target_type, target_id, note, created_at FROM conversation_shares
       UNION ALL
       SELECT id, account_id, 'link', 'public', id, substr(receipt ->> 'prompt', 1, 200), created_at FROM share_receipts
     )
     WHERE account_id = $accountId AND mode = coalesce($mode, mode) AND target_type = coalesce($type, target_type)
     ORDER BY created_at DESC LIMIT $limit`,
  );

  const list = (accountId: string, { limit, mode, target_type }: ShareFilter): ConversationShare[] =>
    select
      .all({ accountId, limit, mode: mode ?? null, type: target_type ?? null })
      .map((share) => ({ ...share, created_at: isoDate(share.created_at) }));
  use(createAccountExport).add((accountId) => ({
    // The others are exported with their answers.
    conversation_shares: list(accountId, { limit: -1 }).filter(({ target_type }) => target_type !== "public"),
  }));

  return {
    list,
    add(
      accountId: string,
      conversationId: string,
      share: Omit<ConversationShare, "id" | "created_at">,
    ): string {
      const [id, { key }] = [randomUUID(), conversations.get(accountId, conversationId)];
      insert.run(
        id,
        accountId,
        key,
        share.mode,
        share.target_type,
        share.target_id,
        share.note ?? null,
        now(),
      );
      return id;
    },
    revoke: (accountId: string, id: string): boolean =>
      drops.some((drop) => drop.run(accountId, id).changes > 0),
  };
}
