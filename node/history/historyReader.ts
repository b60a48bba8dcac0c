/** Reads the history of a computer: one conversation, pages of them, and what a search finds. */
import { foldForSearch, readSearch } from "#common/foldText.ts";
import type { Database } from "../database.ts";
import {
  type Conversation,
  type ConversationHead,
  type ConversationSummary,
  type ExportedHead,
  UNTITLED,
} from "./conversation.ts";
import { IS_SEARCHABLE } from "./messageIndex.ts";
import { SELECT_OTHERS } from "./owners.ts";
import { IS_LISTED } from "./repeatedImports.ts";
import { isUnspaced, searchTerms, wordsOf } from "./searchTerms.ts";

interface Row {
  id: string;
  tool: string;
  title: string;
  timestamp: number;
  source: ConversationHead["source"];
  project_id: string | null;
  excerpt: string | null;
  message_count: number;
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
  /** Also those of other accounts. */
  readonly withOthers?: boolean | undefined;
}

const selectBeginning = (which = "") =>
  `(SELECT substr(content, 1, 280) FROM messages WHERE conversation = conversations.id ${which} ORDER BY key LIMIT 1)`;

const SUMMARY = `
  id, tool, title, timestamp, source, project_id,
  coalesce(${selectBeginning("AND role = 'assistant'")}, ${selectBeginning()}) AS excerpt,
  (SELECT count(*) FROM messages WHERE conversation = conversations.id) AS message_count`;

/** Of words that no message has together, and that are looked for in whole conversations. The first ones decide. */
const MOST_APART = 12;

const TITLE_HOLDS_EVERY_WORD =
  "NOT EXISTS (SELECT 1 FROM json_each($typed) WHERE instr(fold_text(title), value) = 0)";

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

/** Works on the tables of the history. */
export function createHistoryReader(db: Database, findLocalModel: (id: string) => string | undefined) {
  db.function("fold_text", { deterministic: true }, (text) => foldForSearch(String(text)));
  const ofTool = "($tool IS NULL OR tool = $tool)";
  const isOwn = `id NOT IN (${SELECT_OTHERS})`;
  const isWanted = `${IS_LISTED} AND ($withOthers OR ${isOwn}) AND ${ofTool} AND ($source IS NULL OR source = $source) AND ($from IS NULL OR timestamp >= $from)`;
  const isOnPage = "($lastId IS NULL OR timestamp < $lastTime OR (timestamp = $lastTime AND id > $lastId))";
  const valuesOf = ({ limit, tool, source, from, after, withOthers }: HistoryFilter) => ({
    ...{ limit, tool: tool ?? null, source: source ?? null, from: from ?? null },
    lastId: after?.id ?? null,
    lastTime: after?.timestamp ?? null,
    withOthers: Number(withOthers === true),
  });

  const isNamedInPrivate = db
    .prepare<[string], number>(
      `SELECT NOT ${IS_SEARCHABLE} FROM messages WHERE conversation = ? AND role = 'user' ORDER BY key LIMIT 1`,
    )
    .pluck();

  function get(id: string): Conversation | undefined {
    const row = db.prepare<[string], Row>(`SELECT ${SUMMARY} FROM conversations WHERE id = ?`).get(id);
    if (!row) return undefined;
    const messages = db
      .prepare<[string], MessageRow>(
        `SELECT message_id AS id, role, content, timestamp, ${IS_SEARCHABLE} AS searchable FROM messages WHERE conversation = ? ORDER BY key`,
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

  return {
    get: (id: string): Conversation | undefined => get(id),

    /**
     * As a model may have it: without what was said in private, after which the conversation may be named. Later answers of
     * the web chat can name what was hidden then: while the account was encrypted, the page has put that back.
     */
    getRecallable(id: string): Conversation | undefined {
      const found = get(id);
      if (!found) return undefined;
      const { summary, messages } = found;
      const firstPrivate = messages.findIndex(
        ({ role, searchable }) => role === "user" && searchable === false,
      );
      const end = firstPrivate === -1 ? messages.length : firstPrivate;
      return {
        summary: isNamedInPrivate.get(id) === 1 ? { ...summary, title: UNTITLED } : summary,
        messages: messages.filter(
          ({ role, searchable }, at) => searchable !== false && (role === "user" || at < end),
        ),
      };
    },

    /** When a conversation last went on, in milliseconds since 1970. */
    findLastTime: (id: string): number | undefined =>
      db.prepare<[string], number>("SELECT timestamp FROM conversations WHERE id = ?").pluck().get(id),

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

    /** How many conversations of other accounts are left out unless they are asked for. */
    countOthers: (): number =>
      db
        .prepare<[], number>(
          `SELECT count(*) FROM conversations WHERE id IN (${SELECT_OTHERS}) AND ${IS_LISTED}`,
        )
        .pluck()
        .get() ?? 0,

    listTools: ({ withOthers }: Pick<HistoryFilter, "withOthers"> = {}): string[] =>
      db
        .prepare<[number], string>(
          `SELECT DISTINCT tool FROM conversations WHERE ? OR ${isOwn} ORDER BY tool`,
        )
        .pluck()
        .all(Number(withOthers === true)),

    search({ query, ...filter }: HistoryFilter & { query: string }) {
      const terms = searchTerms(query);
      // The index takes a whole sentence without blanks for one word.
      const apart = isUnspaced(query) ? [] : terms.apart.slice(0, MOST_APART);
      const isSaid = (name: string) => `SELECT rowid FROM message_index WHERE message_index MATCH $${name}`;
      const holdsEveryWord = isUnspaced(query)
        ? "NOT EXISTS (SELECT 1 FROM json_each($words) WHERE instr(lower(content), lower(value)) = 0)"
        : `key IN (${isSaid("terms")})`;
      // To look each message up by its key would take longer than to go through this index.
      const saysApart = (_: string, at: number) =>
        `id IN (SELECT conversation FROM messages INDEXED BY messages_by_conversation WHERE key IN (${isSaid(`term${at}`)}))`;
      const rows = db
        .prepare<unknown[], Row & { total: number }>(
          `WITH together AS MATERIALIZED (
             SELECT id FROM conversations WHERE ${isWanted} AND (${TITLE_HOLDS_EVERY_WORD}
               OR id IN (SELECT conversation FROM messages WHERE ${holdsEveryWord}))),
           found AS MATERIALIZED (
             SELECT id FROM together UNION ALL SELECT id FROM conversations
             WHERE CASE WHEN EXISTS (SELECT 1 FROM together) THEN false
               ELSE ${apart.map(saysApart).join(" AND ") || "false"} END AND ${isWanted})
           SELECT ${SUMMARY}, (SELECT count(*) FROM found) AS total FROM conversations
           WHERE id IN found AND ${isOnPage} ORDER BY timestamp DESC, id LIMIT $limit`,
        )
        .all({
          ...valuesOf(filter),
          ...Object.fromEntries(apart.map((term, at) => [`term${at}`, term])),
          // An empty match expression is an error even where it is not needed.
          terms: terms.together || '""',
          words: JSON.stringify(wordsOf(query)),
          typed: JSON.stringify(readSearch(query).words),
        });
      return { conversations: rows.map(summaryOf), total: rows[0]?.total ?? 0 };
    },

    /**
     * The tools whose conversations are captured: when each was last heard, and how often in the last minute. The account's
     * sync asks every half minute, so only the conversations of that minute have their messages read.
     */
    captureActivity: (now: number) =>
      db
        .prepare<[object], { tool: string; lastAt: number; lastMinute: number }>(
          `SELECT tool, max(timestamp) AS lastAt, sum(iif(timestamp < $since, 0,
             (SELECT count(*) FROM messages WHERE conversation = conversations.id AND timestamp >= $sinceDate))) AS lastMinute
           FROM conversations WHERE source = 'capture' GROUP BY tool`,
        )
        .all({ since: now - 60_000, sinceDate: new Date(now - 60_000).toISOString() }),

    /**
     * One conversation after another, the oldest first, so that the whole never stands in memory. With `withUnlisted`, also
     * what the list leaves out: repeated imports, and other accounts' conversations.
     */
    *everything({ withUnlisted = false } = {}): Generator<Conversation & Pick<ExportedHead, "localModel">> {
      const ids = db
        .prepare<unknown[], string>(
          `SELECT id FROM conversations WHERE ? OR (${IS_LISTED} AND ${isOwn}) ORDER BY timestamp, id`,
        )
        .pluck()
        .all(Number(withUnlisted));
      for (const id of ids) {
        const conversation = get(id);
        if (conversation) yield { ...conversation, localModel: findLocalModel(id) };
      }
    },
  };
}
