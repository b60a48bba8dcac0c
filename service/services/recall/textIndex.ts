/**
 * The passages of all that an account's answers may draw on: conversations, sources and memories. This module keeps the
 * index in step with them; `recall.ts` asks it.
 */
import { migrate } from "#node/database.ts";
import { createBackgroundIndexing, type ReadText } from "#node/recall/backgroundIndexing.ts";
import type { TextName } from "#node/recall/choosePassages.ts";
import { renewWordsByNewRules } from "#node/recall/entryRules.ts";
import { createPassageIndex } from "#node/recall/passageIndex.ts";
import { splitPassages, takeLatest, withTitle } from "#node/recall/passages.ts";
import {
  DELETE_BY_ROW,
  EMPTY_PASSAGES,
  passageTables,
  RENEW_LONGEST,
  RENEW_VECTORS,
  RENEW_WORDS,
} from "#node/recall/passageTables.ts";
import { rewriteOnce } from "#node/rewriteOnce.ts";
import type { ServiceContext } from "../../context.ts";
import { type ConversationRow, createConversations } from "../conversations/conversations.ts";
import { readPlainConversation } from "../conversations/readable.ts";
import { createEncryption } from "../encryption.ts";
import { createMemoryStore, type MemoryRow, textOfMemory } from "../memories/store.ts";
import { createSources } from "../sources/sources.ts";
import { createSentences } from "./sentences.ts";

export type RecallKind = "conversation" | "source" | "memory";

/** Conversations and sources lie in a group for each account, memories in one for each scope. */
export const groupOf = (kind: RecallKind, holderId: string): string => `${kind} ${holderId}`;
export const kindOf = ({ group }: Pick<TextName, "group">) => group.split(" ", 1)[0] as RecallKind;
const holderOf = ({ group }: Pick<TextName, "group">) => group.slice(group.indexOf(" ") + 1);

const TABLES = { conversation: "account_id", source: "account_id", memory: "scope_id" } as const;
const TABLE_NAMES = { conversation: "conversations", source: "sources", memory: "memories" } as const;

/** Every way in which a text is deleted ends here, that of its account or project included. */
const TRIGGERS = Object.entries(TABLES).map(
  ([kind, holder]) =>
    `CREATE TRIGGER ${kind}_passages_deleted AFTER DELETE ON ${TABLE_NAMES[kind as RecallKind]} BEGIN
       DELETE FROM passage_texts WHERE text_group = '${kind} ' || old.${holder} AND id = old.id;
     END;`,
);

/** Announces what has no passages yet: after an update, or when the service was killed at the wrong moment. */
const ANNOUNCE = [
  ["conversation", "updated_at", "encrypted = 0"],
  ["source", "coalesce(ingested_at, 0)", "status = 'ready'"],
  ["memory", "updated_at", "deleted = 0"],
].map(([kind, time, condition]) => {
  const group = `'${kind} ' || ${TABLES[kind as RecallKind]}`;
  return `INSERT INTO passage_texts (text_group, id, owner, time)
    SELECT ${group}, id, account_id, ${time} FROM ${TABLE_NAMES[kind as RecallKind]} AS text WHERE ${condition}
    AND NOT EXISTS (SELECT 1 FROM passage_texts WHERE text_group = ${group} AND id = text.id)`;
});

/** In bytes. Entering the words of a smaller one takes less than others notice. */
const LARGE_SOURCE = 20_000;

/** The purpose of the secret that hides the words. */
export const PASSAGE_SECRET = "passages";

export function createTextIndex({ db, log, onClose, use }: ServiceContext) {
  const [conversations, sources, memories] = [
    use(createConversations),
    use(createSources),
    use(createMemoryStore),
  ];
  const encryption = use(createEncryption);
  // After a change of how texts are cut, a further step empties the tables: all is then entered anew. Lists and patterns
  // need none.
  migrate(db, "recall", [
    `${passageTables("REFERENCES accounts ON DELETE CASCADE")}; ${TRIGGERS.join("\n")}`,
    EMPTY_PASSAGES,
    // The index merges 64 of its pages in one go. With small ones that holds nobody up.
    "INSERT INTO passage_terms (passage_terms, rank) VALUES ('pgsz', 1000)",
    RENEW_VECTORS,
    RENEW_VECTORS,
    RENEW_VECTORS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    DELETE_BY_ROW,
    RENEW_WORDS,
    RENEW_LONGEST,
  ]);

  const index = createPassageIndex({
    db,
    model: use(createSentences),
    secret: encryption.deriveSecret(PASSAGE_SECRET),
    encrypt: encryption.encryptBytes,
    decrypt: encryption.decryptBytes,
    isFiled: (group) => kindOf({ group }) === "source",
  });

  const addTitle = ({ title, updated_at }: ConversationRow, passages: readonly string[]): ReadText => ({
    time: updated_at,
    passages: withTitle(title ?? "", passages),
  });

  function readConversation(accountId: string, id: string): ReadText | undefined {
    const row = conversations.find(accountId, id);
    if (!row || row.encrypted) return undefined;
    const { messages } = readPlainConversation(conversations.blobOf(accountId, row));
    return addTitle(row, splitPassages(takeLatest(messages).map(({ content }) => content)));
  }

  function readSource(accountId: string, id: string): ReadText | undefined {
    const row = sources.find(accountId, id);
    const text = row && sources.textOf(row);
    return text === undefined ? undefined : { time: row?.ingested_at ?? 0, passages: splitPassages([text]) };
  }

  function readMemory(id: string): ReadText | undefined {
    const row = memories.find(id);
    const state = row && memories.stateOf(row);
    if (!row || !state || state.deleted) return undefined;
    return { time: row.updated_at, passages: splitPassages([textOfMemory(state)]) };
  }

  function read(name: TextName): ReadText | undefined {
    const [kind, holderId] = [kindOf(name), holderOf(name)];
    if (kind === "memory") return readMemory(name.id);
    return kind === "source" ? readSource(holderId, name.id) : readConversation(holderId, name.id);
  }

  const findLarge = (name: TextName): ConversationRow | undefined => {
    const row = kindOf(name) === "conversation" ? conversations.find(holderOf(name), name.id) : undefined;
    return row && !row.encrypted && conversations.isLarge(row) ? row : undefined;
  };

  async function readInBackground(name: TextName): Promise<ReadText | undefined> {
    const row = findLarge(name);
    if (!row) return read(name);
    const revision = conversations.revisionOf(row);
    const passages = await conversations.openPassages(holderOf(name), row);
    // It may have been saved anew, encrypted or deleted meanwhile.
    const latest = findLarge(name);
    const isSame = latest && conversations.revisionOf(latest) === revision;
    return isSame ? addTitle(latest, passages) : readInBackground(name);
  }

  const indexing = createBackgroundIndexing({ index, read: readInBackground, log, isOpen: () => db.open });

  /**
   * Its words are in when this returns, so that the next answer knows the text as it is now. Only those of a large
   * conversation or source follow in the background, and of one of many.
   */
  function enter(kind: RecallKind, holderId: string, id: string, owner: string, isOneOfMany = false): void {
    const name = { group: groupOf(kind, holderId), id };
    const source = kind === "source" ? sources.find(holderId, id) : undefined;
    const row = isOneOfMany ? conversations.find(holderId, id) : findLarge(name);
    const largeSince =
      source && source.size > LARGE_SOURCE
        ? (source.ingested_at ?? 0)
        : row?.encrypted
          ? undefined
          : row?.updated_at;
    const text = largeSince === undefined ? read(name) : undefined;
    const done =
      largeSince !== undefined
        ? index.announce({ ...name, owner, time: largeSince })
        : text
          ? index.put({ ...name, owner, ...text })
          : index.remove(name);
    done.then(indexing.start, (failure) => log(`A text could not be indexed: ${failure}`));
  }

  conversations.onSaved((accountId, id, isOneOfMany) =>
    enter("conversation", accountId, id, accountId, isOneOfMany),
  );
  sources.onRead(({ account_id, id }) => enter("source", account_id, id, account_id));
  memories.onWritten((row: MemoryRow, before: MemoryRow | undefined) => {
    if (before && before.scope_id !== row.scope_id)
      void index.remove({ group: groupOf("memory", before.scope_id), id: row.id });
    enter("memory", row.scope_id, row.id, row.account_id);
  });
  for (const announce of ANNOUNCE) db.exec(announce);
  indexing.start();
  renewWordsByNewRules(db).then(indexing.start, (failure) =>
    log(`Some texts are still found by earlier rules: ${failure}`),
  );
  const textWithKey = db.prepare<[number], TextName & { owner: string }>(
    'SELECT text_group AS "group", id, owner FROM passage_texts WHERE key = ?',
  );
  const enterAnew = db.prepare("UPDATE passage_texts SET waits_for = 'words' WHERE key = ?");
  // Earlier versions left out rewritten answers, so the passages behind one had other numbers.
  rewriteOnce(db, {
    name: "passages-of-rewritten-answers",
    table: "passage_texts",
    rewrite(key) {
      const text = textWithKey.get(key);
      if (!text || kindOf(text) !== "conversation") return;
      const row = conversations.find(text.owner, text.id);
      if (!row || row.encrypted || row.tool !== "dw-web") return;
      if (conversations.isLarge(row) || conversations.blobOf(text.owner, row).includes('"_rewritten":'))
        enterAnew.run(key);
    },
  }).then(indexing.start, (failure) => log(`Some rewritten answers are not found yet: ${failure}`));
  onClose(() => {
    indexing.close();
    index.close();
  });

  return { ...index, read, settle: indexing.settle };
}
