/**
 * The one local history of the user's conversations with models: chats of the desktop, captured ones and
 * imported ones. The command-line tool writes imports into the same tables; an import ends with `indexNew`.
 */
import { answerIdOf, orderMessages, pairMessages, turnsOf } from "#common/chat/mergeMessages.ts";
import { FOLDING, foldText } from "#common/foldText.ts";
import { toComparable } from "#common/imports/comparable.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { type Database, migrate } from "../database.ts";
import { rewriteOnce } from "../rewriteOnce.ts";
import { createPoliteYielder } from "../yielder.ts";
import { createForgetting } from "./forgetting.ts";
import { createOwners } from "./owners.ts";
import { isUnspaced, searchTerms, toIndexed, wordsOf } from "./searchTerms.ts";

export interface ConversationMessage {
  /** The same on every device. Only the chats of this application and its account have one. */
  readonly id?: string | undefined;
  readonly role: string;
  readonly content: string;
  /** ISO 8601. */
  readonly timestamp?: string;
  /** False keeps a message that is stored out of search and recall. */
  readonly searchable?: boolean;
}

export interface ConversationHead {
  readonly id: string;
  readonly tool: string;
  readonly title: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly source: "local" | "capture" | "cloud";
  readonly projectId?: string;
}

/** As exports have it. */
export interface ExportedHead extends ConversationHead {
  /** The model on its computer that has answered. */
  readonly localModel?: string | undefined;
}

export interface ConversationSummary extends ConversationHead {
  readonly scope: string;
  readonly tier: string;
  /** The first answer's beginning: the title repeats the question. */
  readonly excerpt: string;
  readonly messageCount: number;
}

export interface Conversation {
  readonly summary: ConversationSummary;
  readonly messages: readonly ConversationMessage[];
}

export interface Finding extends ConversationSummary {
  /** What it says about the question. */
  readonly passage: string;
}

interface Row {
  id: string;
  tool: string;
  title: string;
  timestamp: number;
  source: ConversationHead["source"];
  project_id: string | null;
  excerpt: string | null;
  message_count: number;
  passage?: string;
}

interface MessageRow {
  id: string | null;
  role: string;
  content: string;
  timestamp: string | null;
  searchable: number;
}

export interface HistoryFilter {
  readonly limit: number;
  readonly tool?: string | undefined;
  readonly source?: string | undefined;
  /** Milliseconds since 1970. */
  readonly from?: number | undefined;
  /** The last conversation of the page before. */
  readonly after?: { readonly id: string; readonly timestamp: number } | undefined;
}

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

/** Under which names this computer may have imported what its copy of an account's conversation holds. */
const IMPORTS = `
  CREATE TABLE imports_of_copies (
    copy TEXT NOT NULL,
    id TEXT NOT NULL,
    is_repeated INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (copy, id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX imports_of_copies_by_id ON imports_of_copies (id);
`;

/** False for an import of which the account's copy has had every message. It is there again once that copy is gone. */
export const IS_LISTED =
  "NOT EXISTS (SELECT 1 FROM imports_of_copies WHERE id = conversations.id AND is_repeated)";

const selectBeginning = (which = "") =>
  `(SELECT substr(content, 1, 280) FROM messages WHERE conversation = conversations.id ${which} ORDER BY key LIMIT 1)`;

const SUMMARY = `
  id, tool, title, timestamp, source, project_id,
  coalesce(${selectBeginning("AND role = 'assistant'")}, ${selectBeginning()}) AS excerpt,
  (SELECT count(*) FROM messages WHERE conversation = conversations.id) AS message_count`;

/** Stands where a model may not have the title. */
export const UNTITLED = "Untitled";

/** Imported messages get into the index behind the import. */
const IS_SEARCHABLE = `(EXISTS (SELECT 1 FROM message_index WHERE rowid = messages.key)
  OR EXISTS (SELECT 1 FROM conversations WHERE id = messages.conversation AND indexed = 0))`;

const summaryOf = (row: Row): ConversationSummary => ({
  id: row.id,
  tool: row.tool,
  title: row.title,
  timestamp: row.timestamp,
  source: row.source,
  scope: "private",
  tier: "draft",
  excerpt: row.excerpt ?? "",
  messageCount: row.message_count,
  ...(row.project_id && { projectId: row.project_id }),
});

const TITLE_MAX = 80;
/** How often it looks for what other programs have written. */
const OTHERS_MS = 2_000;

export function titleOf(prompt: string): string {
  const line = prompt.trim().replace(/\s+/g, " ");
  return line.length > TITLE_MAX ? `${cutBeforeSecret(line, TITLE_MAX - 1)}…` : line;
}

const sayingOf = ({ role, content }: ReturnType<typeof toComparable>) => `${role} ${content.trim()}`;

/**
 * A coding tool's hook hands over a turn's question and last answer; the tool's own file also has what was said in between.
 * Takes both out of what is left of the stored ones. False where one is not there.
 */
function takeEnds(turn: readonly string[], left: string[]): boolean {
  const question = left.indexOf(turn[0] ?? "");
  const answer = left.indexOf(turn.at(-1) ?? "", question + 1);
  if (turn.length < 2 || question === -1 || answer === -1) return false;
  left.splice(answer, 1);
  left.splice(question, 1);
  return true;
}

function withoutKnown(messages: readonly ConversationMessage[], known: readonly ConversationMessage[]) {
  const [own, stored] = [messages.map(toComparable), known.map(toComparable)];
  const pairs = pairMessages({ own, stored });
  const paired = new Set(pairs.values());
  // Some exports write the hour without its time zone, which is another one after a journey.
  const untimed = <Message extends object>(message: Message) => ({ ...message, id: undefined });
  const rest = own.filter((one) => !pairs.has(one)).map(untimed);
  const sameWords = pairMessages({
    own: rest,
    stored: stored.filter((one) => !paired.has(one)).map(untimed),
  });
  const used = new Set([...pairs.values(), ...sameWords.values()].map(({ message }) => message));
  const left = stored.filter(({ message }) => !used.has(message)).map(sayingOf);
  return turnsOf(rest.filter((one) => !sameWords.has(one)))
    .filter((turn) => !takeEnds(turn.map(sayingOf), left))
    .flatMap((turn) => turn.map(({ message }) => message));
}

export type History = ReturnType<typeof createHistory>;

export function createHistory(db: Database) {
  db.exec(TABLES);
  migrate(db, "history-message-ids", ["ALTER TABLE messages ADD COLUMN message_id TEXT"]);
  migrate(db, "history-imports", [IMPORTS]);
  // Those in which a model on this computer has answered.
  db.exec("CREATE TABLE IF NOT EXISTS local_conversations (id TEXT PRIMARY KEY, model TEXT NOT NULL) STRICT");
  const owners = createOwners(db);
  const forgetting = createForgetting(db);
  /** Goes on behind the answers. What fails is tried again after the next removal, or by the next daemon. */
  const wipeRemoved = () => void forgetting.wipeAll().catch(() => {});
  db.function("fold_text", { deterministic: true }, (text) => foldText(String(text)));
  db.function("to_indexed", { deterministic: true }, (text) => toIndexed(String(text)));
  const index = db.prepare("INSERT INTO message_index (rowid, content) VALUES (?, to_indexed(?))");
  const indexAnew = db.prepare(
    `INSERT OR REPLACE INTO message_index (rowid, content) SELECT key, to_indexed(content) FROM messages
     WHERE key = ? AND EXISTS (SELECT 1 FROM message_index WHERE rowid = messages.key)
     AND to_indexed(content) <> lower(content)`,
  );
  const insertMessage = db.prepare(
    "INSERT INTO messages (conversation, role, content, timestamp, message_id) VALUES (?, ?, ?, ?, ?)",
  );
  const ofTool = "($tool IS NULL OR tool = $tool)";
  const isWanted = `${IS_LISTED} AND ${ofTool} AND ($source IS NULL OR source = $source) AND ($from IS NULL OR timestamp >= $from)`;
  const isOnPage = "($lastId IS NULL OR timestamp < $lastTime OR (timestamp = $lastTime AND id > $lastId))";
  const valuesOf = ({ limit, tool, source, from, after }: HistoryFilter) => ({
    ...{ limit, tool: tool ?? null, source: source ?? null, from: from ?? null },
    lastId: after?.id ?? null,
    lastTime: after?.timestamp ?? null,
  });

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
         project_id = iif(excluded.timestamp < timestamp, project_id, coalesce(excluded.project_id, project_id))`,
    ).run(head.id, head.tool, head.title, head.timestamp, head.source, head.projectId ?? null);
    if (head.source !== "cloud") owners.claim(head.id);
    db.prepare("UPDATE imports_of_copies SET is_repeated = 0 WHERE id = ?").run(head.id);
    for (const { id, role, content, timestamp, searchable = options.searchable ?? true } of messages) {
      const values = [head.id, role, content, timestamp ?? null, id ?? null];
      const { lastInsertRowid } = insertMessage.run(...values);
      if (searchable) index.run(lastInsertRowid, content);
    }
  });

  function indexImported(id: unknown): void {
    db.prepare(
      "INSERT INTO message_index (rowid, content) SELECT key, to_indexed(content) FROM messages WHERE conversation = ?",
    ).run(id);
    db.prepare("UPDATE conversations SET indexed = 1 WHERE id = ?").run(id);
  }

  /** A few at a time: each change of the index costs something of its own. */
  const indexSome = db.transaction((): number => {
    const ids = db.prepare("SELECT id FROM conversations WHERE indexed = 0 LIMIT 25").pluck().all();
    for (const id of ids) indexImported(id);
    return ids.length;
  });

  function get(id: string, condition = "true"): Conversation | undefined {
    const row = db.prepare<[string], Row>(`SELECT ${SUMMARY} FROM conversations WHERE id = ?`).get(id);
    if (!row) return undefined;
    const messages = db
      .prepare<[string], MessageRow>(
        `SELECT message_id AS id, role, content, timestamp, ${IS_SEARCHABLE} AS searchable FROM messages WHERE conversation = ? AND ${condition} ORDER BY key`,
      )
      .all(id);
    return {
      summary: summaryOf(row),
      messages: messages.map(({ id, role, content, timestamp, searchable }) => ({
        ...(id && { id }),
        role,
        content,
        ...(timestamp && { timestamp }),
        ...(!searchable && { searchable: false }),
      })),
    };
  }

  /** Finds out whether the account's copies have every message of an import. */
  function compareWithCopies(id: string): void {
    const copies = db.prepare<[string], string>("SELECT copy FROM imports_of_copies WHERE id = ?").pluck();
    for (const copy of copies.all(id)) {
      const own = get(id)?.messages ?? [];
      const isRepeated = own.length > 0 && withoutKnown(own, get(copy)?.messages ?? []).length === 0;
      db.prepare("UPDATE imports_of_copies SET is_repeated = ? WHERE copy = ? AND id = ?").run(
        ...[Number(isRepeated), copy, id],
      );
    }
  }

  function removeEach(ids: readonly string[]): void {
    if (ids.length === 0) return;
    forgetting.remove(ids);
    wipeRemoved();
  }

  /** A backup is there to bring back what was removed. */
  const selectImports = db
    .prepare<[string], string>(
      "SELECT id FROM imports_of_copies WHERE copy = ? AND instr(id, 'backup:') <> 1",
    )
    .pluck();
  const selectRepeated = db
    .prepare<[string], string>(
      "SELECT id FROM imports_of_copies WHERE is_repeated AND copy IN (SELECT value FROM json_each(?))",
    )
    .pluck();
  function removeCopies(ids: readonly string[]): void {
    const each = "SELECT value FROM json_each(?)";
    db.prepare(`DELETE FROM imports_of_copies WHERE copy IN (${each})`).run(JSON.stringify(ids));
    removeEach(ids);
  }
  /** For good: what was imported of them, and is not listed beside them, goes too. */
  const removeWithImports = (ids: readonly string[]) =>
    removeCopies([...ids, ...selectRepeated.all(JSON.stringify(ids))]);

  /** A model on this computer has answered in it. No vendor gets it unless its user says so. */
  const keepHere = (id: string, model: string): void =>
    // The web app names the vendor too.
    void db
      .prepare("INSERT OR REPLACE INTO local_conversations VALUES (?, ?)")
      .run(id, model.replace(/^ollama:/, ""));
  const findLocalModel = (id: string): string | undefined =>
    db.prepare<[string], string>("SELECT model FROM local_conversations WHERE id = ?").pluck().get(id);

  const lastOf = db.prepare<[string], Pick<MessageRow, "id" | "timestamp">>(
    "SELECT message_id AS id, timestamp FROM messages WHERE conversation = ? ORDER BY key DESC LIMIT 1",
  );
  const isKnown = db.prepare("SELECT 1 FROM messages WHERE conversation = ? AND message_id = ?");
  const isNamedInPrivate = db
    .prepare<[string], number>(
      `SELECT NOT ${IS_SEARCHABLE} FROM messages WHERE conversation = ? AND role = 'user' ORDER BY key LIMIT 1`,
    )
    .pluck();
  const goesOn = (last: Pick<MessageRow, "id" | "timestamp"> | undefined, next: ConversationMessage) =>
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
    giveTo: owners.give,
    removeEach: removeCopies,
    removeWithImports,

    /**
     * Tells by which ids an import may have brought here what a copy of the account's holds. What the account takes out of a
     * conversation later does not bring up the import again. Only where it has encrypted all of it, the import alone can be
     * read here.
     */
    nameImports: db.transaction((copy: string, ids: readonly string[]) => {
      if (!lastOf.get(copy))
        db.prepare("UPDATE imports_of_copies SET is_repeated = 0 WHERE copy = ?").run(copy);
      const repeated = selectRepeated.all(JSON.stringify([copy]));
      for (const id of ids) {
        db.prepare("INSERT OR IGNORE INTO imports_of_copies (copy, id) VALUES (?, ?)").run(copy, id);
        if (!repeated.includes(id)) compareWithCopies(id);
      }
    }) as (copy: string, ids: readonly string[]) => void,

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

    /** Whose its latest answer is. With a vendor's, its user has let it go. */
    noteAnswer(id: string, vendor: string, model: string): void {
      if (vendor === "ollama") keepHere(id, model);
      else db.prepare("DELETE FROM local_conversations WHERE id = ?").run(id);
    },
    keepHere,
    findLocalModel,

    /** When a conversation last went on, in milliseconds since 1970. */
    findLastTime: (id: string): number | undefined =>
      db.prepare<[string], number>("SELECT timestamp FROM conversations WHERE id = ?").pluck().get(id),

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

    /** The ids that begin so. */
    listIds: (prefix: string, source?: ConversationHead["source"]): string[] =>
      db
        .prepare<unknown[], string>(
          "SELECT id FROM conversations WHERE instr(id, ?) = 1 AND source = coalesce(?, source)",
        )
        .pluck()
        .all(prefix, source ?? null),

    /** How many conversations have messages, and an id that begins in one of these ways. */
    countReadable: (prefixes: readonly string[]): number =>
      db
        .prepare<[string], number>(
          `SELECT count(*) FROM conversations WHERE ${IS_LISTED} AND EXISTS (SELECT 1 FROM json_each(?) WHERE instr(conversations.id, value) = 1)
           AND EXISTS (SELECT 1 FROM messages WHERE conversation = conversations.id)`,
        )
        .pluck()
        .get(JSON.stringify(prefixes)) ?? 0,

    /** Takes over what is new in one conversation of an export; answers how many messages that were. */
    importConversation: db.transaction((head: ExportedHead, messages) => {
      forgetting.beginAnew(head.id);
      if (head.localModel) keepHere(head.id, head.localModel);
      owners.share(head.id);
      const fresh = withoutKnown(messages, get(head.id)?.messages ?? []);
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
      if (!wasIndexed && hidesSome) indexImported(head.id);
      for (const { id, role, content, timestamp, searchable = true } of fresh) {
        const values = [head.id, role, content, timestamp ?? null, id ?? null];
        const { lastInsertRowid } = insertMessage.run(...values);
        if (searchable && (wasIndexed || hidesSome)) index.run(lastInsertRowid, content);
      }
      // A coding tool's session may have been captured from its middle on, and its file has the beginning. What only goes on
      // stays behind, whatever its time: some exports write the hour without its time zone.
      if (messages.at(-fresh.length) !== fresh[0]) putInOrder(head.id);
      compareWithCopies(head.id);
      return fresh.length;
    }) as (head: ExportedHead, messages: readonly ConversationMessage[]) => number,

    /** Earlier versions knew words by their accents, and cut them at vowel signs. For the daemon, which has the time. */
    renewIndex: (): Promise<void> =>
      rewriteOnce(db, {
        name: `fold-messages-${FOLDING}`,
        table: "messages",
        rewrite: (key) => void indexAnew.run(key),
      }),

    /** Makes imported conversations searchable; answers how many were new. Others are served in between. */
    async indexNew(): Promise<number> {
      // Other programs wait for the same database, which takes one write at a time.
      const yieldIfDue = createPoliteYielder();
      let total = 0;
      for (let some = indexSome.immediate(); some > 0; some = indexSome.immediate()) {
        total += some;
        await yieldIfDue();
      }
      return total;
    },

    list(filter: HistoryFilter) {
      const values = valuesOf(filter);
      const rows = db
        .prepare<unknown[], Row>(
          `SELECT ${SUMMARY} FROM conversations WHERE ${isWanted} AND ${isOnPage}
           ORDER BY timestamp DESC, id LIMIT $limit`,
        )
        .all(values);
      const total = db
        .prepare<unknown[], number>(`SELECT count(*) FROM conversations WHERE ${isWanted}`)
        .pluck()
        .get(values);
      return { conversations: rows.map(summaryOf), total: total ?? 0 };
    },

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

    listTools: (): string[] =>
      db.prepare<[], string>("SELECT DISTINCT tool FROM conversations ORDER BY tool").pluck().all(),

    search({ query, ...filter }: HistoryFilter & { query: string }) {
      // An empty match expression is an error even where it is not needed.
      const terms = searchTerms(query) || '""';
      const holdsEveryWord = isUnspaced(query)
        ? "NOT EXISTS (SELECT 1 FROM json_each($words) WHERE instr(lower(content), lower(value)) = 0)"
        : "key IN (SELECT rowid FROM message_index WHERE message_index MATCH $terms)";
      const rows = db
        .prepare<unknown[], Row & { total: number }>(
          `WITH found AS MATERIALIZED (
             SELECT id FROM conversations WHERE ${isWanted} AND (instr(fold_text(title), fold_text($query)) > 0
               OR id IN (SELECT conversation FROM messages WHERE ${holdsEveryWord})))
           SELECT ${SUMMARY}, (SELECT count(*) FROM found) AS total FROM conversations
           WHERE id IN found AND ${isOnPage} ORDER BY timestamp DESC, id LIMIT $limit`,
        )
        .all({ ...valuesOf(filter), query, terms, words: JSON.stringify(wordsOf(query)) });
      return { conversations: rows.map(summaryOf), total: rows[0]?.total ?? 0 };
    },

    /** As a model may have it: without what was said in private, after which the conversation may be named. */
    getRecallable(id: string): Conversation | undefined {
      const found = get(id, IS_SEARCHABLE);
      return found && isNamedInPrivate.get(id) === 1
        ? { ...found, summary: { ...found.summary, title: UNTITLED } }
        : found;
    },

    get: (id: string): Conversation | undefined => get(id),

    /** The tools whose conversations are captured: when each was last heard, and how often in the last minute. */
    captureActivity: (now: number) =>
      db
        .prepare<[string], { tool: string; lastAt: number; lastMinute: number }>(
          `SELECT tool, max(conversations.timestamp) AS lastAt, sum(messages.timestamp >= ?) AS lastMinute
           FROM conversations JOIN messages ON conversation = id WHERE source = 'capture' GROUP BY tool`,
        )
        .all(new Date(now - 60_000).toISOString()),

    /** One conversation after another, the oldest first, so that the whole never stands in memory. */
    *everything({ withRepeated = false } = {}): Generator<Conversation & Pick<ExportedHead, "localModel">> {
      const ids = db
        .prepare<unknown[], string>(
          `SELECT id FROM conversations WHERE ? OR ${IS_LISTED} ORDER BY timestamp, id`,
        )
        .pluck()
        .all(Number(withRepeated));
      for (const id of ids) {
        const conversation = get(id);
        if (conversation) yield { ...conversation, localModel: findLocalModel(id) };
      }
    },

    wipeRemoved,
    isKeptOut: forgetting.isKeptOut,

    /** Removes conversations for good: all of them, those of one tool, or one. Answers how many there were. */
    remove({ id, tool }: { id?: string; tool?: string | undefined }): number {
      const ids = db
        .prepare<unknown[], string>(
          `SELECT id FROM conversations WHERE iif($id IS NULL, ${IS_LISTED}, id = $id) AND ${ofTool}`,
        )
        .pluck()
        .all({ id: id ?? null, tool: tool ?? null });
      const imports = id ? selectImports.all(id) : [];
      removeWithImports(ids);
      // A private chat lies in the window's vault, and in the window's readable exports.
      if (id && (ids.length > 0 || id.startsWith("private:")))
        for (const gone of [id, ...imports.filter((one) => !get(one))]) forgetting.keepOut(gone);
      return ids.length;
    },
  };
}
