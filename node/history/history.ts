/**
 * The one local history of the user's conversations with models: chats of the desktop, captured ones and
 * imported ones. Here they are written and removed; `historyReader.ts` reads them. The command-line tool writes
 * imports into the same tables; an import ends with `indexNew`.
 */
import { answerIdOf, orderMessages } from "#common/chat/mergeMessages.ts";
import { type Database, migrate } from "../database.ts";
import type { ConversationHead, ConversationMessage, ExportedHead } from "./conversation.ts";
import { createForgetting } from "./forgetting.ts";
import { createHistoryReader } from "./historyReader.ts";
import { leaveOutKnown } from "./knownMessages.ts";
import { createLocalConversations } from "./localConversations.ts";
import { createMessageIndex } from "./messageIndex.ts";
import { createOwners, SELECT_OTHERS } from "./owners.ts";
import { createRepeatedImports, IS_LISTED } from "./repeatedImports.ts";

const TABLES = `
  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    tool TEXT NOT NULL,
    title TEXT NOT NULL,
    timestamp INTEGER NOT NULL,
    source TEXT NOT NULL,
    project_id TEXT,
    indexed INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS conversations_by_time ON conversations (timestamp DESC);
  CREATE TABLE IF NOT EXISTS messages (
    key INTEGER PRIMARY KEY,
    conversation TEXT NOT NULL,
    role TEXT NOT NULL,
    content TEXT NOT NULL,
    timestamp TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS messages_by_conversation ON messages (conversation, key);
  CREATE VIRTUAL TABLE IF NOT EXISTS message_index USING fts5 (content, content = '', contentless_delete = 1);
`;

/** How often it looks for what other programs have written. */
const OTHERS_MS = 2_000;

interface LastMessage {
  id: string | null;
  timestamp: string | null;
}

export type History = ReturnType<typeof createHistory>;

export function createHistory(db: Database) {
  db.exec(TABLES);
  migrate(db, "history-message-ids", ["ALTER TABLE messages ADD COLUMN message_id TEXT"]);
  const index = createMessageIndex(db);
  const localConversations = createLocalConversations(db);
  const reader = createHistoryReader(db, localConversations.findLocalModel);
  const { get } = reader;
  const imports = createRepeatedImports(db, get);
  const owners = createOwners(db);
  const forgetting = createForgetting(db);
  /** Goes on behind the answers. What fails is tried again after the next removal, or by the next daemon. */
  const wipeRemoved = () => void forgetting.wipeAll().catch(() => {});

  const insertRow = db.prepare(
    "INSERT INTO messages (conversation, role, content, timestamp, message_id) VALUES (?, ?, ?, ?, ?)",
  );

  function insertMessage(
    conversation: string,
    { id, role, content, timestamp }: ConversationMessage,
    isSearchable: boolean,
  ): void {
    const values = [conversation, role, content, timestamp ?? null, id ?? null];
    const { lastInsertRowid } = insertRow.run(...values);
    if (isSearchable) index.add(lastInsertRowid, content);
  }

  type Store<R, Options extends object = object> = (
    head: ConversationHead,
    messages: readonly ConversationMessage[],
    options?: Options,
  ) => R;

  /** Adds to a conversation, which belongs to the project of its latest turn, and makes it when it is new. */
  const append: Store<void, { searchable?: boolean }> = db.transaction((head, messages, options = {}) => {
    forgetting.beginAnew(head.id);
    db.prepare(
      `INSERT INTO conversations (id, tool, title, timestamp, source, project_id, indexed)
       VALUES (?, ?, ?, ?, ?, ?, 1) ON CONFLICT (id) DO UPDATE SET timestamp = max(timestamp, excluded.timestamp),
         project_id = iif(excluded.timestamp < timestamp, project_id, excluded.project_id)`,
    ).run(head.id, head.tool, head.title, head.timestamp, head.source, head.projectId ?? null);
    if (head.source !== "cloud") owners.claim(head.id);
    imports.listAgain(head.id);
    for (const message of messages)
      insertMessage(head.id, message, message.searchable ?? options.searchable ?? true);
  });

  function removeEach(ids: readonly string[]): void {
    if (ids.length === 0) return;
    forgetting.remove(ids);
    wipeRemoved();
  }

  function removeCopies(ids: readonly string[]): void {
    imports.forgetCopies(ids);
    removeEach(ids);
  }

  /** For good: what was imported of them, and is not listed beside them, goes too. */
  const removeWithImports = (ids: readonly string[]) => removeCopies([...ids, ...imports.listRepeated(ids)]);

  const lastOf = db.prepare<[string], LastMessage>(
    "SELECT message_id AS id, timestamp FROM messages WHERE conversation = ? ORDER BY key DESC LIMIT 1",
  );
  const isKnown = db.prepare("SELECT 1 FROM messages WHERE conversation = ? AND message_id = ?");
  const goesOn = (last: LastMessage | undefined, next: ConversationMessage) =>
    !last ||
    (next.role === "user"
      ? (last.timestamp ?? "") < (next.timestamp ?? "")
      : next.id === answerIdOf(last.id ?? ""));

  function putInOrder(id: string): void {
    const stored = get(id);
    if (!stored) return;
    const inOrder = orderMessages(stored.messages);
    if (inOrder.every((one, at) => one === stored.messages[at])) return;
    owners.keepThrough(id, () => {
      removeEach([id]);
      append(stored.summary, inOrder);
    });
  }

  return {
    append,
    followAccount: owners.follow,
    findAccount: owners.findPresent,
    findOwner: owners.find,
    giveTo: owners.give,
    removeEach: removeCopies,
    removeWithImports,
    nameImports: imports.nameImports,
    ...reader,
    ...localConversations,
    indexNew: index.indexNew,
    renewIndex: index.renewIndex,

    /**
     * Adds a message that other devices have as well: once, and where it stands on all of them, whenever it comes here.
     */
    appendShared: db.transaction((head, [message], options) => {
      forgetting.beginAnew(head.id);
      if (!message || isKnown.get(head.id, message.id)) return;
      const isLast = goesOn(lastOf.get(head.id), message);
      append(head, [message], options);
      if (!isLast) putInOrder(head.id);
    }) as typeof append,

    /**
     * Makes a conversation read as given. One that has only grown keeps the messages that it has. It reads before it writes:
     * without the lock, another program's write in between would fail it.
     */
    replace: db.transaction((head, messages) => {
      const known = get(head.id)?.messages ?? [];
      const hasOnlyGrown = known.every(
        ({ id, role, content }, at) =>
          messages[at]?.id === id && messages[at]?.role === role && messages[at].content === content,
      );
      if (!hasOnlyGrown) removeEach([head.id]);
      append(head, messages.slice(hasOnlyGrown ? known.length : 0));
      db.prepare(
        "UPDATE conversations SET tool = ?, title = ?, timestamp = ?, source = ?, project_id = ? WHERE id = ?",
      ).run(head.tool, head.title, head.timestamp, head.source, head.projectId ?? null, head.id);
    }).immediate as Store<void>,

    setSource: (id: string, source: ConversationHead["source"]) =>
      void db.prepare("UPDATE conversations SET source = ? WHERE id = ?").run(source, id),

    /** Takes over what is new in one conversation of an export; answers how many messages that were. */
    importConversation: db.transaction((head: ExportedHead, messages) => {
      forgetting.beginAnew(head.id);
      if (head.localModel) localConversations.keepHere(head.id, head.localModel);
      owners.share(head.id);
      const fresh = leaveOutKnown(messages, get(head.id)?.messages ?? []);
      if (fresh.length === 0) return 0;
      const wasIndexed = db
        .prepare(
          `INSERT INTO conversations VALUES (?, ?, ?, ?, ?, ?, 0)
           ON CONFLICT (id) DO UPDATE SET timestamp = max(timestamp, excluded.timestamp) RETURNING indexed`,
        )
        .pluck()
        .get(head.id, head.tool, head.title, head.timestamp, head.source, head.projectId ?? null);
      // Later the index would take all messages of the conversation.
      const hidesSome = fresh.some(({ searchable }) => searchable === false);
      if (!wasIndexed && hidesSome) index.addConversation(head.id);
      const isIndexed = Boolean(wasIndexed) || hidesSome;
      for (const message of fresh) insertMessage(head.id, message, isIndexed && message.searchable !== false);
      // A coding tool's session may have been captured from its middle on, and its file has the beginning. What only goes on
      // stays behind, whatever its time: some exports write the hour without its time zone.
      if (messages.at(-fresh.length) !== fresh[0]) putInOrder(head.id);
      imports.compareWithCopies(head.id);
      return fresh.length;
    }) as (head: ExportedHead, messages: readonly ConversationMessage[]) => number,

    /** The command-line tool writes into the same file. Tells of it until the function that it returns is called. */
    followOthers(onWritten: () => void): () => void {
      const readVersion = () => db.pragma("data_version", { simple: true });
      let version = readVersion();
      const timer = setInterval(() => {
        const before = version;
        if (db.open) version = readVersion();
        if (version !== before) onWritten();
      }, OTHERS_MS).unref();
      return () => clearInterval(timer);
    },

    wipeRemoved,
    isKeptOut: forgetting.isKeptOut,

    /** Removes conversations for good: one, or all that are listed, of one tool or of each. Answers how many there were. */
    remove({ id, tool }: { id?: string; tool?: string | undefined }): number {
      const ids = db
        .prepare<unknown[], string>(
          `SELECT id FROM conversations WHERE iif($id IS NULL, ${IS_LISTED} AND id NOT IN (${SELECT_OTHERS}), id = $id) AND tool = coalesce($tool, tool)`,
        )
        .pluck()
        .all({ id: id ?? null, tool: tool ?? null });
      const imported = id ? imports.listImportsOf(id) : [];
      removeWithImports(ids);
      // A private chat lies in the window's vault, and in the window's readable exports.
      if (id && (ids.length > 0 || id.startsWith("private:")))
        for (const gone of [id, ...imported.filter((one) => !get(one))]) forgetting.keepOut(gone);
      return ids.length;
    },
  };
}
