/** Lists conversations, in SQL: by title and filters, with a cursor. What they say is searched by `services/recall`. */
import { readSearch } from "#common/foldText.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import { isIndexedByTrigrams, matchPieces } from "../search/trigrams.ts";
import { type ConversationRow, createConversations } from "./conversations.ts";

export interface ConversationFilter {
  /** Parts of the title and the tool's name, in any order. */
  readonly q?: string | undefined;
  readonly tool?: string | undefined;
  readonly vendor?: string | undefined;
  readonly model?: string | undefined;
  readonly privacy?: string | undefined;
  readonly projectId?: string | undefined;
  readonly from?: number | undefined;
  readonly to?: number | undefined;
  readonly cursor?: string | undefined;
  readonly limit: number;
}

const CONDITIONS = {
  words: "NOT EXISTS (SELECT 1 FROM json_each($words) WHERE instr(search_text, value) = 0)",
  tool: "tool = $tool",
  vendor: "vendor = $vendor",
  model: "model = $model",
  privacy: "privacy = $privacy",
  projectId: "project_id = $projectId",
  from: "updated_at >= $from",
  to: "updated_at <= $to",
  cursorTime: "(updated_at, key) < ($cursorTime, $cursorKey)",
};

/** With more of them, the first ones decide. */
const MOST_WORDS = 20;
/** Up to this many matches are fetched by the title index; with more, walking back in time fills a page sooner. */
const FEW_MATCHES = 300;

function parseCursor(cursor: string | undefined) {
  if (!cursor) return {};
  const [, time, key] = /^(-?\d{1,16})_(\d{1,16})$/.exec(cursor) ?? [];
  if (!key) throw badRequest("That page of the history is not valid. Load the list again.");
  return { cursorTime: Number(time), cursorKey: Number(key) };
}

/** The conditions of a filter's given values. */
const listConditions = (values: Record<string, unknown>): string[] =>
  Object.entries(CONDITIONS).flatMap(([name, sql]) => (values[name] === undefined ? [] : sql));

export function createConversationSearch({ db, use }: ServiceContext) {
  use(createConversations);

  const titleMatches = db
    .prepare<[string], number>(
      `SELECT rowid FROM conversation_titles WHERE conversation_titles MATCH ? LIMIT ${FEW_MATCHES + 1}`,
    )
    .pluck();

  const choices = (column: "tool" | "vendor" | "model") =>
    db
      .prepare<[string], string>(
        `SELECT ${column} FROM conversations WHERE account_id = ? AND ${column} <> ''
         GROUP BY ${column} ORDER BY max(updated_at) DESC LIMIT 500`,
      )
      .pluck();
  const [tools, vendors, models] = [choices("tool"), choices("vendor"), choices("model")];

  /** The keys of all titles that can hold the words, or undefined when the index is of no help. */
  function findFewMatches(words: readonly string[]): number[] | undefined {
    const pieces = words.filter(isIndexedByTrigrams).map(matchPieces);
    if (pieces.length === 0) return undefined;
    const keys = titleMatches.all(pieces.join(" "));
    return keys.length > FEW_MATCHES ? undefined : keys;
  }

  return {
    /** One page, newest first. The cursor is null on the last one. */
    list(accountId: string, { limit, cursor, q = "", ...filter }: ConversationFilter) {
      const typed = readSearch(q).words.slice(0, MOST_WORDS);
      const words = typed.length > 0 ? JSON.stringify(typed) : undefined;
      const values: Record<string, unknown> = { ...filter, words, ...parseCursor(cursor) };
      const conditions = listConditions(values);
      const keys = findFewMatches(typed);
      const source = keys
        ? "(SELECT value AS key FROM json_each($keys)) CROSS JOIN conversations USING (key)"
        : "conversations";
      const rows = db
        .prepare<[object], ConversationRow>(
          `SELECT * FROM ${source} WHERE account_id = $accountId ${conditions.map((sql) => `AND ${sql}`).join(" ")}
           ORDER BY updated_at DESC, key DESC LIMIT $limit + 1`,
        )
        .all({ ...values, accountId, limit, keys: JSON.stringify(keys ?? []) });
      const last = rows.length > limit ? rows[limit - 1] : undefined;
      return { rows: rows.slice(0, limit), cursor: last ? `${last.updated_at}_${last.key}` : null };
    },

    /** The ids of all conversations that a filter leaves out. */
    listLeftOut(accountId: string, filter: Omit<ConversationFilter, "q" | "cursor" | "limit">): string[] {
      const values: Record<string, unknown> = { ...filter, accountId };
      const conditions = listConditions(values);
      if (conditions.length === 0) return [];
      const isListed = conditions.join(" AND ");
      return db
        .prepare<[object], string>(
          `SELECT id FROM conversations WHERE account_id = $accountId AND (${isListed}) IS NOT TRUE`,
        )
        .pluck()
        .all(values);
    },

    /** Every value that the account's conversations have, the latest used first. */
    listChoices: (accountId: string) => ({
      tools: tools.all(accountId),
      vendors: vendors.all(accountId),
      models: models.all(accountId),
    }),
  };
}
