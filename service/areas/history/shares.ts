/** The shares that an account has made of its conversations. A share goes with its conversation. */
import { randomUUID } from "node:crypto";
import type { ConversationShare } from "#common/api/history.ts";
import { isoDate } from "#node/commands.ts";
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
  const insert = db.prepare("INSERT INTO conversation_shares VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  const drop = db.prepare("DELETE FROM conversation_shares WHERE account_id = ? AND id = ?");
  const select = db.prepare<[object], Omit<ConversationShare, "created_at"> & { created_at: number }>(
    `SELECT id, mode, target_type, target_id, note, created_at FROM conversation_shares
     WHERE account_id = $accountId AND mode = coalesce($mode, mode) AND target_type = coalesce($type, target_type)
     ORDER BY created_at DESC LIMIT $limit`,
  );

  const list = (accountId: string, { limit, mode, target_type }: ShareFilter): ConversationShare[] =>
    select
      .all({ accountId, limit, mode: mode ?? null, type: target_type ?? null })
      .map((share) => ({ ...share, created_at: isoDate(share.created_at) }));
  use(createAccountExport).add((accountId) => ({ conversation_shares: list(accountId, { limit: -1 }) }));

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
    revoke: (accountId: string, id: string): boolean => drop.run(accountId, id).changes > 0,
  };
}
