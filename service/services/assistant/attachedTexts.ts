/** The texts of a conversation's files, kept encrypted so that its later turns still know them. */

import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { createScheduler } from "../scheduler.ts";
import type { TextFile } from "./types.ts";

/** Of one conversation, in characters. The newest files that fit are kept. */
const MAX_KEPT = 200_000;
const DROP_JOB = "drop-unsaved-texts";

/** Only its name is kept: it has no text, or there was no room for that. Any file of the name takes its place. */
export const isLost = ({ text, isExtract }: TextFile): boolean => isExtract === true && text === "";

/**
 * Whether an earlier file gives way to one of these. A text is a new version of the one of its name. Scanners call every PDF
 * "scan.pdf", so only the same one gives way.
 */
export const isReplaced = (
  { name, text, isExtract }: TextFile,
  newer: readonly { readonly name: string; readonly text?: string | undefined }[],
): boolean =>
  newer.some(
    (file) =>
      file.name === name && !(isExtract && text !== "" && file.text !== undefined && file.text !== text),
  );

export function createAttachedTexts({ db, now, use }: ServiceContext) {
  const [encryption, conversations, scheduler] = [
    use(createEncryption),
    use(createConversations),
    use(createScheduler),
  ];
  migrate(db, "attached-texts", [
    `CREATE TABLE attached_texts (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, conversation_id TEXT NOT NULL,
      files BLOB NOT NULL, changed_at INTEGER NOT NULL, PRIMARY KEY (account_id, conversation_id)
    ) STRICT`,
  ]);
  const OF_CONVERSATION = "WHERE account_id = ? AND conversation_id = ?";
  const select = db
    .prepare<[string, string], Buffer>(`SELECT files FROM attached_texts ${OF_CONVERSATION}`)
    .pluck();
  const selectIds = db
    .prepare<[string], string>("SELECT conversation_id FROM attached_texts WHERE account_id = ?")
    .pluck();
  const store = db.prepare("INSERT OR REPLACE INTO attached_texts VALUES (?, ?, ?, ?)");
  const remove = db.prepare(`DELETE FROM attached_texts ${OF_CONVERSATION}`);

  // The indexes know which these are. To compare the time of every row, each start would read all files' texts.
  const removeOrphans = db.prepare(
    `DELETE FROM attached_texts WHERE rowid IN (SELECT rowid FROM attached_texts AS kept WHERE NOT EXISTS
     (SELECT 1 FROM conversations WHERE account_id = kept.account_id AND id = kept.conversation_id))
     AND changed_at < ?`,
  );

  conversations.onUnreadable((accountId, id) => remove.run(accountId, id));
  // A chat with history switched off never uploads its conversation, so nobody could delete its files.
  noteUse(() => removeOrphans.run(now() - DAY_MS));
  scheduler.handle(DROP_JOB, ({ key, accountId }) => {
    const id = key.slice(key.indexOf(" ") + 1);
    if (accountId && !conversations.find(accountId, id)) remove.run(accountId, id);
  });

  function list(accountId: string, conversationId: string): TextFile[] {
    const sealed = select.get(accountId, conversationId);
    return sealed ? encryption.decryptJson<TextFile[]>(accountId, sealed) : [];
  }

  function* listAll(accountId: string) {
    for (const id of selectIds.all(accountId)) yield { conversation_id: id, files: list(accountId, id) };
  }
  use(createAccountExport).add((accountId) => ({ attached_texts: listAll(accountId) }));

  return {
    list,

    /** Returns of how many of the new files the text is kept. */
    add(accountId: string, conversationId: string, files: readonly TextFile[]): number {
      const earlier = list(accountId, conversationId).filter((old) => !isReplaced(old, files));
      const kept: TextFile[] = [];
      let room = MAX_KEPT;
      for (const file of [...files, ...earlier]) {
        const fits = file.text.length <= room;
        kept.push(fits ? file : { name: file.name, text: "", isExtract: true });
        if (fits) room -= file.text.length;
      }
      store.run(accountId, conversationId, encryption.encryptJson(accountId, kept), now());
      const key = `${accountId} ${conversationId}`;
      scheduler.schedule({ kind: DROP_JOB, key, accountId, dueAt: now() + DAY_MS });
      return files.filter((file) => file.text !== "" && kept.includes(file)).length;
    },
  };
}
