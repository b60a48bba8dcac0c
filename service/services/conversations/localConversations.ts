/**
 * Which conversations were last answered by a model on this computer, and the memories that come from them alone. Their
 * text is not for the model vendors until their user picks another model: `assistant/audience.ts` holds every turn to that.
 */
import { pinOfAnswer } from "#common/chat/lastAsked.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createLearnedFacts } from "../memories/learning/learnedFacts.ts";
import { createConversations } from "./conversations.ts";

/** The vendor of the models on this computer. */
export const LOCAL_VENDOR = "ollama";

/** Of conversations that are saved nowhere. */
const MAX_UNSAVED = 2_000;

interface Answer {
  readonly vendor: string;
  /** "vendor:model". */
  readonly pin: string;
}

export function createLocalConversations({ db, use }: ServiceContext) {
  const [conversations, learned] = [use(createConversations), use(createLearnedFacts)];
  // No reference to the conversation: the page uploads it only after the turn, and not at all with history off.
  migrate(db, "local-conversations", [
    `CREATE TABLE local_conversations (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, conversation_id TEXT NOT NULL,
      pin TEXT NOT NULL, PRIMARY KEY (account_id, conversation_id)
    ) STRICT, WITHOUT ROWID;
    INSERT INTO local_conversations
      SELECT account_id, id, coalesce(model, vendor) FROM conversations WHERE vendor = '${LOCAL_VENDOR}'`,
    // Earlier versions kept no vendor of an answer that was stopped or broke off.
    `INSERT OR IGNORE INTO local_conversations
      SELECT account_id, id, model FROM conversations WHERE vendor IS NULL AND model LIKE '${LOCAL_VENDOR}:%'`,
  ]);
  const put = db.prepare("INSERT OR REPLACE INTO local_conversations VALUES (?, ?, ?)");
  const drop = db.prepare("DELETE FROM local_conversations WHERE account_id = ? AND conversation_id = ?");
  const select = db
    .prepare<[string, string], string>(
      "SELECT pin FROM local_conversations WHERE account_id = ? AND conversation_id = ?",
    )
    .pluck();
  const selectAll = db
    .prepare<[string], string>("SELECT conversation_id FROM local_conversations WHERE account_id = ?")
    .pluck();
  use(createAccountExport).add((accountId) => ({ local_conversations: selectAll.all(accountId) }));
  /** The memories that the account reads in its teams and their projects. */
  const SHARED = `WITH own AS (SELECT space_id FROM space_members WHERE account_id = $accountId), shared AS (
    SELECT id, account_id FROM memories WHERE team_id IN own
    UNION ALL SELECT id, account_id FROM memories
      WHERE project_id IN (SELECT projects.id FROM projects WHERE projects.team_id IN own))`;
  /** Who has told one of them to a model on their computer, or copied what they had told it. */
  const selectTellers = db
    .prepare<[object], string>(
      `${SHARED} SELECT here.account_id FROM shared JOIN learned_facts AS fact ON memory_id = shared.id
         JOIN local_conversations AS here
           ON here.account_id = fact.account_id AND here.conversation_id = fact.conversation_id
       WHERE here.account_id <> $accountId
       UNION SELECT here.account_id FROM shared JOIN local_conversations AS here
         ON here.account_id = shared.account_id AND here.conversation_id = shared.id
       WHERE here.account_id <> $accountId`,
    )
    .pluck();
  const selectShared = db
    .prepare<[object], string>(
      `${SHARED} SELECT id FROM shared WHERE id IN (SELECT value FROM json_each($ids))`,
    )
    .pluck();
  /** The pins of incognito chats, which leave nothing on disk. The oldest first. */
  const unsaved = new Map<string, string>();
  const nameOf = (accountId: string, id: string) => `${accountId} ${id}`;

  function noteAnswer(accountId: string, id: string, { vendor, pin }: Answer): void {
    if (vendor === LOCAL_VENDOR) put.run(accountId, id, pin);
    else drop.run(accountId, id);
  }

  conversations.onRemoved((accountId, id) => {
    // What memory has learned from it outlives it, and stays here too.
    if (!learned.isSource(accountId, id)) drop.run(accountId, id);
  });
  // The window and other devices save conversations too.
  conversations.onSaved((accountId, id) => {
    const { vendor, model } = conversations.find(accountId, id) ?? {};
    if (vendor) noteAnswer(accountId, id, { vendor, pin: pinOfAnswer({ vendor, model }) });
  });

  function listTold(accountId: string): string[] {
    const ids = selectAll.all(accountId);
    return ids.length === 0 ? [] : [...ids, ...learned.listToldIn(accountId, ids)];
  }

  /** What others have told a model on their computer and then given to a team of the account's. */
  const listToldByColleagues = (accountId: string): string[] =>
    selectTellers
      .all({ accountId })
      .flatMap((id) => selectShared.all({ accountId, ids: JSON.stringify(listTold(id)) }));

  return {
    noteAnswer,

    /** For a memory that no conversation tells of, such as a copy. */
    keepHere: (accountId: string, memoryId: string): void =>
      noteAnswer(accountId, memoryId, { vendor: LOCAL_VENDOR, pin: "" }),

    noteUnsavedAnswer(accountId: string, id: string, { vendor, pin }: Answer): void {
      const name = nameOf(accountId, id);
      unsaved.delete(name);
      if (vendor !== LOCAL_VENDOR) return;
      unsaved.set(name, pin);
      const [oldest] = unsaved.keys();
      if (unsaved.size > MAX_UNSAVED && oldest !== undefined) unsaved.delete(oldest);
    },

    /** The pin of the model that answered last; undefined where that was a vendor's. */
    findModel: (accountId: string, id: string): string | undefined =>
      select.get(accountId, id) ?? unsaved.get(nameOf(accountId, id)),

    /**
     * The ids of these conversations, and of the memories that say what no other text has told, also those that a team got
     * from another member.
     */
    listTexts: (accountId: string): ReadonlySet<string> =>
      new Set([...listTold(accountId), ...listToldByColleagues(accountId)]),
  };
}
