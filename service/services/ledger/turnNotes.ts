/** The beginning of a turn's prompt and its steps, for the account's own activity log. Encrypted, apart from the ledger. */
import type { StageNote } from "#common/api/usage/activity.ts";
import type { TraceStage } from "#common/chat/wire.ts";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { createScheduler } from "../scheduler.ts";

const PREVIEW_LENGTH = 200;
/**
 * The trim looks up the key at this offset, newest first, and deletes it with all older ones. With
 * 1,003 notes the offset lands on the third oldest, so three go. With 1,000 or fewer it finds no
 * row, the comparison is NULL, and this half of the condition deletes nothing.
 */
const KEPT_PER_ACCOUNT = 1_000;
const TRIM_JOB = "trim-turn-notes";

export interface TurnNote {
  readonly preview: string;
  readonly stages: StageNote[];
}

interface NotedTurn {
  readonly accountId: string;
  readonly conversationId: string;
  readonly turnId: string;
  /** As it left for the vendor, so that it holds nothing that was hidden. */
  readonly prompt: string;
  readonly stages: readonly TraceStage[];
}

/**
 * A missing duration becomes null, while a measured 0 stays 0, because `??` replaces only null and
 * undefined.
 */
const toStageNote = ({ label, stage, status, detail = "", duration_ms }: TraceStage): StageNote => ({
  label: label ?? stage,
  skipped: status === "skipped",
  detail,
  duration_ms: duration_ms ?? null,
});

export function createTurnNotes({ db, now, use }: ServiceContext) {
  const [encryption, conversations, scheduler] = [
    use(createEncryption),
    use(createConversations),
    use(createScheduler),
  ];
  // Has to run before the statements below are prepared, since SQLite resolves their table at that
  // moment. The trigger empties an account's notes as soon as its mode is set to private.
  migrate(db, "turn-notes", [
    `CREATE TABLE turn_notes (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, turn_id TEXT NOT NULL,
      conversation_id TEXT NOT NULL, at INTEGER NOT NULL, note BLOB NOT NULL, UNIQUE (account_id, turn_id)
    ) STRICT;
    CREATE TRIGGER turn_notes_of_private_accounts AFTER UPDATE OF encryption_mode ON accounts
    WHEN new.encryption_mode = 'private' BEGIN DELETE FROM turn_notes WHERE account_id = new.id; END`,
  ]);
  // A turn kept twice replaces its first note, through the unique pair of account and turn. The
  // NULL lets SQLite assign a fresh key above the present ones, so the replaced note counts as the
  // newest when trimming.
  const insert = db.prepare("INSERT OR REPLACE INTO turn_notes VALUES (NULL, ?, ?, ?, ?, ?)");
  const select = db
    .prepare<[string, string], Buffer>("SELECT note FROM turn_notes WHERE account_id = ? AND turn_id = ?")
    .pluck();
  const selectAll = db.prepare<[string], Buffer>("SELECT note FROM turn_notes WHERE account_id = ?").pluck();
  const removeOfConversation = db.prepare(
    "DELETE FROM turn_notes WHERE account_id = ? AND conversation_id = ?",
  );
  // A conversation that was never uploaded can't be deleted by its owner, so its notes go after a day.
  const removeOld = db.prepare(
    `DELETE FROM turn_notes AS note WHERE account_id = $accountId AND (
       key <= (SELECT key FROM turn_notes WHERE account_id = $accountId ORDER BY key DESC LIMIT 1 OFFSET ${KEPT_PER_ACCOUNT})
       OR at <= $dayAgo AND NOT EXISTS (SELECT 1 FROM conversations WHERE account_id = $accountId AND id = note.conversation_id)
     )`,
  );

  const trim = (accountId: string) => removeOld.run({ accountId, dayAgo: now() - DAY_MS });

  // The job's key is the account id, as `keep` schedules it.
  scheduler.handle(TRIM_JOB, ({ key }) => trim(key));
  conversations.onUnreadable((accountId, id) => removeOfConversation.run(accountId, id));
  use(createAccountExport).add((accountId) => ({
    turn_notes: selectAll.all(accountId).map((sealed) => encryption.decryptJson(accountId, sealed)),
  }));

  return {
    keep({ accountId, conversationId, turnId, prompt, stages }: NotedTurn): void {
      // The cut counts UTF-16 units and can split an emoji; `toWellFormed` turns the left-over
      // half into a replacement character.
      const note: TurnNote = {
        preview: prompt.slice(0, PREVIEW_LENGTH).toWellFormed(),
        stages: stages.map(toStageNote),
      };
      // The values follow the column order of the table, turn before conversation. Both are text,
      // so swapping them would raise no error. `find` must decrypt with the same account id.
      insert.run(accountId, turnId, conversationId, now(), encryption.encryptJson(accountId, note));
      trim(accountId);
      // Comes back even if the account never writes again. A note written at time T is then
      // reached, because `at <= dayAgo` includes a note exactly one day old.
      scheduler.schedule({ kind: TRIM_JOB, key: accountId, accountId, dueAt: now() + DAY_MS });
    },

    find(accountId: string, turnId: string | null): TurnNote | undefined {
      // Without a turn id nothing is queried, and an unknown turn gives undefined too.
      const sealed = turnId === null ? undefined : select.get(accountId, turnId);
      return sealed && encryption.decryptJson<TurnNote>(accountId, sealed);
    },
  };
}
