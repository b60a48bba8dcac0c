/**
 * Which conversations speak of health, money and the like: they go along only with a question that is clearly about them.
 * On disk there are keyed hashes of their ids, so that nobody reads there whose chats are delicate, nor which.
 */
import { migrate } from "#node/database.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createBlindIndex } from "../search/blindIndex.ts";

export function createSensitiveChats({ db, use }: ServiceContext) {
  const [conversations, index] = [use(createConversations), use(createBlindIndex)];
  migrate(db, "sensitive-chats", [
    `CREATE TABLE sensitive_conversations (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, digest TEXT NOT NULL,
      PRIMARY KEY (account_id, digest)
    ) STRICT, WITHOUT ROWID`,
  ]);
  const insert = db.prepare("INSERT OR IGNORE INTO sensitive_conversations VALUES (?, ?)");
  const remove = db.prepare("DELETE FROM sensitive_conversations WHERE account_id = ? AND digest = ?");
  const select = db
    .prepare<[string], string>("SELECT digest FROM sensitive_conversations WHERE account_id = ?")
    .pluck();
  const ids = db.prepare<[string], string>("SELECT id FROM conversations WHERE account_id = ?").pluck();
  const digestOf = (accountId: string, id: string) => index.entry(accountId, [`sensitive ${id}`]);
  /** For a conversation with one delicate remark. */
  const remarkOf = (accountId: string, id: string) => index.entry(accountId, [`remark ${id}`]);
  conversations.onRemoved((accountId, id) => {
    for (const digest of [digestOf(accountId, id), remarkOf(accountId, id)]) remove.run(accountId, digest);
  });

  /** A test for the account's conversations. */
  function createTest(accountId: string): (id: string) => boolean {
    const digests = new Set(select.all(accountId));
    return (id) => digests.size > 0 && digests.has(digestOf(accountId, id));
  }

  const mark = (accountId: string, id: string): void => void insert.run(accountId, digestOf(accountId, id));

  return {
    createTest,
    mark,
    /**
     * For a statement whose words show that it is delicate, so that its passage is held back by itself: "I have a migraine"
     * makes no secret of the kitchen. A second one does.
     */
    markRemark(accountId: string, id: string): void {
      if (insert.run(accountId, remarkOf(accountId, id)).changes === 0) mark(accountId, id);
    },
    /** Changes with the list. */
    describe: (accountId: string): string => select.all(accountId).join(" "),
    /** For the account's computers, which quote its conversations too. */
    async list(accountId: string): Promise<string[]> {
      const isSensitive = createTest(accountId);
      const yieldIfDue = createYielder();
      const found: string[] = [];
      for (const id of ids.all(accountId)) {
        if (isSensitive(id)) found.push(id);
        await yieldIfDue();
      }
      return found;
    },
  };
}
