/** What the service noted about a conversation's turns: a snapshot of each, and the trace of the latest. Both encrypted. */
import type { TurnSnapshot } from "#common/api/history.ts";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createEncryption } from "../encryption.ts";
import { createConversations } from "./conversations.ts";

export interface TurnNotes {
  /** From 0. A turn that is asked again replaces the earlier one. */
  readonly turnIndex: number;
  readonly snapshot: Omit<TurnSnapshot, "turn_index">;
  readonly trace: object;
}

export function createConversationTurns({ db, now, use }: ServiceContext) {
  const [encryption, conversations] = [use(createEncryption), use(createConversations)];
  // No reference to the conversation: the page uploads it only after the turn.
  migrate(db, "conversation-turns", [
    `CREATE TABLE conversation_turns (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, conversation_id TEXT NOT NULL,
      turn_index INTEGER NOT NULL, created_at INTEGER NOT NULL, snapshot BLOB NOT NULL, trace BLOB,
      PRIMARY KEY (account_id, conversation_id, turn_index)
    ) STRICT`,
  ]);
  const OF_CONVERSATION = "account_id = ? AND conversation_id = ?";
  const dropTraces = db.prepare(
    `UPDATE conversation_turns SET trace = NULL WHERE ${OF_CONVERSATION} AND trace NOT NULL`,
  );
  const put = db.prepare("INSERT OR REPLACE INTO conversation_turns VALUES (?, ?, ?, ?, ?, ?)");
  const drop = db.prepare(`DELETE FROM conversation_turns WHERE ${OF_CONVERSATION}`);
  const snapshots = db.prepare<[string, string], { turn_index: number; snapshot: Buffer }>(
    `SELECT turn_index, snapshot FROM conversation_turns WHERE ${OF_CONVERSATION} ORDER BY turn_index`,
  );
  const times = db.prepare<[string, string, number], { turn_index: number; created_at: number }>(
    `SELECT turn_index, created_at FROM conversation_turns WHERE ${OF_CONVERSATION} AND turn_index < ?
     ORDER BY turn_index DESC`,
  );
  const trace = db
    .prepare<[string, string], Buffer>(
      `SELECT trace FROM conversation_turns WHERE ${OF_CONVERSATION} AND trace NOT NULL`,
    )
    .pluck();
  const notedConversations = db
    .prepare<[string], string>("SELECT DISTINCT conversation_id FROM conversation_turns WHERE account_id = ?")
    .pluck();

  conversations.onRemoved((accountId, id) => drop.run(accountId, id));
  // A chat with history switched off never uploads its conversation, so nobody could delete its notes.
  // The indexes know which these are. To compare the time of every row, each start would read all turns.
  db.prepare(
    `DELETE FROM conversation_turns WHERE rowid IN (SELECT rowid FROM conversation_turns AS turn WHERE NOT EXISTS
     (SELECT 1 FROM conversations WHERE account_id = turn.account_id AND id = turn.conversation_id))
     AND created_at < ?`,
  ).run(now() - DAY_MS);

  const snapshotsOf = (accountId: string, conversationId: string): TurnSnapshot[] =>
    snapshots.all(accountId, conversationId).map(({ turn_index, snapshot }) => ({
      ...encryption.decryptJson<TurnSnapshot>(accountId, snapshot),
      turn_index,
    }));

  function traceOf(accountId: string, conversationId: string): Record<string, unknown> | undefined {
    const sealed = trace.get(accountId, conversationId);
    return sealed && encryption.decryptJson(accountId, sealed);
  }

  function* exportOf(accountId: string) {
    for (const id of notedConversations.all(accountId))
      yield { conversation_id: id, snapshots: snapshotsOf(accountId, id), trace: traceOf(accountId, id) };
  }
  use(createAccountExport).add((accountId) => ({ conversation_turns: exportOf(accountId) }));

  return {
    record(accountId: string, conversationId: string, notes: TurnNotes): void {
      const sealed = [notes.snapshot, notes.trace].map((value) => encryption.encryptJson(accountId, value));
      dropTraces.run(accountId, conversationId);
      put.run(accountId, conversationId, notes.turnIndex, now(), ...sealed);
    },
    snapshotsOf,
    traceOf,
    /** When the turns right before this one were asked, back to the first without notes, such as a workflow's. */
    listTimesBefore: (accountId: string, conversationId: string, turnIndex: number): number[] =>
      times
        .all(accountId, conversationId, turnIndex)
        .filter(({ turn_index }, at) => turn_index === turnIndex - 1 - at)
        .map(({ created_at }) => created_at)
        .reverse(),
  };
}
