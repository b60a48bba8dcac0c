/** Earlier versions saved answers with the words of the memories and texts that they were given. Takes those out, once. */
import { withoutSourceTexts } from "#common/chat/answerSources.ts";
import { asRecord, parseJson } from "#common/normalise.ts";
import { migrate } from "#node/database.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { createScheduler } from "../scheduler.ts";
import { createConversations } from "./conversations.ts";

const KIND = "earlier-answers";
const PAGE = 100;

export function createEarlierAnswers({ db, now, use }: ServiceContext): void {
  const [conversations, scheduler] = [use(createConversations), use(createScheduler)];
  // Paging goes by the last key seen and not by an offset, so rows deleted between two pages make
  // it skip none.
  const select = db.prepare<[number], { key: number; accountId: string; id: string }>(
    `SELECT key, account_id AS accountId, id FROM conversations WHERE key > ? AND encrypted = 0
     ORDER BY key LIMIT ${PAGE}`,
  );
  const continueAfter = (key: number) =>
    scheduler.schedule({ kind: KIND, key: String(key), dueAt: now() + 1_000 });

  scheduler.handle(KIND, async ({ key }) => {
    const page = select.all(Number(key));
    const last = page.at(-1);
    // Queued before the work, so that a failure further down does not keep later rows from their
    // turn. An empty page queues nothing and ends the chain: 250 rows give pages of 100, 100 and
    // 50, then an empty one.
    if (last) continueAfter(last.key);
    const yieldIfDue = createYielder();
    for (const { accountId, id } of page) {
      await yieldIfDue();
      // While this yielded, the conversation may have been deleted or encrypted, or the database
      // closed, so the row is read afresh. From here to the write nothing awaits, so no other save
      // can slip in between and be overwritten.
      const row = db.open ? conversations.find(accountId, id) : undefined;
      const blob = row && !row.encrypted ? conversations.blobOf(accountId, row) : "";
      // Spares parsing most bodies that hold no source; the empty blob of a skipped row ends here
      // too.
      if (!blob.includes('"snippet"')) continue;
      const record = asRecord(parseJson(blob));
      if (!Array.isArray(record.messages)) continue;
      const messages = record.messages.map((message) => withoutSourceTexts(asRecord(message)));
      const next = JSON.stringify({ ...record, messages });
      if (next !== blob) conversations.replaceBlob(accountId, id, { blob: next, encrypted: false });
    }
  });
  // A new service has none.
  migrate(db, "earlier-answers", [() => void (select.get(0) && continueAfter(0))]);
}
