/** Finds memories, in SQL: pages of the library, the candidates for an answer, profile fields and topics. */
import type { MemoryRecord } from "#common/memory.ts";
import { migrate } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import { splitWords } from "#node/recall/splitWords.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import type { ServiceContext } from "../../context.ts";
import { createBlindIndex } from "../search/blindIndex.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemoryStore, type MemoryRow, prefixTerm } from "./store.ts";

export interface MemoryFilter {
  readonly status?: string | undefined;
  readonly expiry?: keyof typeof EXPIRY | undefined;
  readonly scope_type?: string | undefined;
  readonly scope_id?: string | undefined;
  readonly topic?: string | undefined;
  readonly source_tool?: string | undefined;
  readonly q?: string | undefined;
  readonly minimum_trust?: number | undefined;
  readonly ids?: readonly string[] | undefined;
  readonly cursor?: string | undefined;
  readonly limit: number;
  /** Takes those along whose words were erased. */
  readonly withDeleted?: boolean;
}

const EXPIRY = {
  active: "(expires_at IS NULL OR expires_at > $now)",
  expired: "expires_at <= $now",
  never: "expires_at IS NULL",
};
const CONDITIONS = {
  status: "status = $status",
  topic: "EXISTS (SELECT 1 FROM json_each(topics) WHERE value = lower($topic))",
  source_tool: "source_tool = $source_tool COLLATE NOCASE",
  minimum_trust: "trust >= $minimum_trust",
};
const IN_SCOPES = "scope_id IN (SELECT value FROM json_each($scopes))";
const IN_FORCE = `${IN_SCOPES} AND status = 'active' AND ${EXPIRY.active}`;
const QUERY_WORDS = 12;
/** Thousands of usual memories, and dozens of the longest: more at once would hold up everybody else. */
const MOST_OF_PAGE_BYTES = 4 * 1_024 * 1_024;
const MOST_IN_FORCE_BYTES = 8 * 1_024 * 1_024;

/** What is pinned goes along with every question, so a scope has a limit, and nothing within it is left out. */
export const MOST_PINNED = 25;

export interface RevisedMemory {
  readonly id: string;
  readonly revision: number;
  readonly isInForce: number;
}

export function createMemorySearch({ db, now, use }: ServiceContext) {
  const [store, scopes, index] = [use(createMemoryStore), use(createMemoryScopes), use(createBlindIndex)];
  const within = (readable: readonly Pick<Scope, "id">[]) => ({
    scopes: JSON.stringify(readable.map(({ id }) => id)),
    now: now(),
  });

  const byTerms = db.prepare<[object], MemoryRow>(
    `SELECT memories.* FROM memory_words CROSS JOIN memories ON key = memory_words.rowid
     WHERE memory_words MATCH $words AND ${IN_SCOPES} ORDER BY rank, key DESC LIMIT $limit`,
  );
  migrate(db, "memory-search", [
    "CREATE INDEX memories_changed ON memories (scope_id, key) WHERE revision > 1",
  ]);
  const changed = db.prepare<[object], MemoryRow>(
    `SELECT * FROM memories INDEXED BY memories_changed WHERE ${IN_SCOPES} AND revision > 1 LIMIT $limit`,
  );
  function prepareFindByIds(condition: string) {
    const select = db.prepare<[object], MemoryRow>(
      `SELECT memories.* FROM json_each($ids) AS wanted CROSS JOIN memories ON memories.id = wanted.value WHERE ${condition}`,
    );
    return (readable: readonly Scope[], ids: readonly string[]): MemoryRow[] =>
      select.all({ ...within(readable), ids: JSON.stringify(ids) });
  }
  const revised = db.prepare<[object], RevisedMemory>(
    `SELECT id, revision, ${IN_FORCE} AS isInForce FROM memories WHERE ${IN_SCOPES} AND status <> 'pending_review'
     AND (revision > 1 OR expires_at <= $now) ORDER BY updated_at DESC, key DESC`,
  );
  const standing = db.prepare<[object], MemoryRow>(
    `SELECT * FROM memories INDEXED BY memories_standing WHERE standing > 0 AND standing = $standing
     AND ${IN_FORCE} ORDER BY key DESC LIMIT $limit`,
  );
  const countPinned = db
    .prepare<[object], number>(
      `SELECT count(*) FROM memories INDEXED BY memories_standing WHERE standing > 0 AND standing = 2 AND ${IN_FORCE}`,
    )
    .pluck();
  const profileFields = db.prepare<[object], MemoryRow & { profile_field: string }>(
    `SELECT * FROM memories WHERE profile_field IS NOT NULL AND ${IN_FORCE} ORDER BY updated_at, key`,
  );
  const inForce = db
    .prepare<[object], number>(`SELECT key FROM memories WHERE ${IN_FORCE} ORDER BY key DESC LIMIT $limit`)
    .pluck();
  const byKeys = db.prepare<[string], MemoryRow>(
    "SELECT memories.* FROM json_each(?) AS wanted CROSS JOIN memories ON memories.key = wanted.value",
  );
  /** In the order of the keys. To sort whole rows, SQLite would read all of them first, which can be hundreds of megabytes. */
  const iterateRows = (keys: readonly number[]) => byKeys.iterate(JSON.stringify(keys));
  const ofTopic = db.prepare<[object], MemoryRow>(
    `SELECT * FROM memories WHERE ${IN_FORCE} AND ${CONDITIONS.topic} ORDER BY key DESC LIMIT $limit`,
  );
  const countUse = db.prepare("UPDATE memories SET use_count = use_count + 1, last_used_at = ? WHERE id = ?");

  return {
    /** One page, newest first, and shorter where they are very long. A candidate under review is shown to its author alone. */
    list(accountId: string, filter: MemoryFilter): { memories: MemoryRecord[]; next_cursor: string | null } {
      const { scope_type, scope_id, expiry, q, cursor, limit } = filter;
      const readable = scopes
        .listReadable(accountId)
        .filter(
          (scope) =>
            (!scope_type || scope.type === scope_type) && (!scope_id || scopes.isNamed(scope, scope_id)),
        );
      const terms = splitWords(q ?? "")
        .slice(0, QUERY_WORDS)
        .map(prefixTerm);
      if (readable.length === 0 || (q && terms.length === 0)) return { memories: [], next_cursor: null };

      const [source, order] = q
        ? ["memory_words CROSS JOIN memories ON key = memory_words.rowid", "memory_words.rowid"]
        : ["memories", "key"];
      const conditions = [
        IN_SCOPES,
        "(status <> 'pending_review' OR account_id = $accountId)",
        !filter.withDeleted && "deleted = 0",
        q && "memory_words MATCH $words",
        expiry && EXPIRY[expiry],
        filter.ids && "id IN (SELECT value FROM json_each($ids))",
        cursor && `${order} < $before`,
        ...Object.entries(CONDITIONS).map(([name, sql]) => filter[name as keyof typeof CONDITIONS] && sql),
      ].filter(Boolean);
      const words =
        q &&
        index.query(
          readable.map(({ id }) => id),
          terms,
          "all",
        );
      const found = db
        .prepare<[object], number>(
          `SELECT key FROM ${source} WHERE ${conditions.join(" AND ")} ORDER BY ${order} DESC LIMIT $limit + 1`,
        )
        .pluck()
        .all({
          ...filter,
          ids: filter.ids && JSON.stringify(filter.ids),
          withDeleted: undefined,
          ...within(readable),
          accountId,
          words,
          before: BigInt(cursor ?? 0),
        });

      const rows: MemoryRow[] = [];
      let [bytes, hasMore] = [0, false];
      for (const row of iterateRows(found)) {
        bytes += row.state.length;
        hasMore = rows.length === limit || (rows.length > 0 && bytes > MOST_OF_PAGE_BYTES);
        if (hasMore) break;
        rows.push(row);
      }
      const isWritable = (row: MemoryRow) =>
        readable.some(({ id, writable }) => id === row.scope_id && writable);
      return {
        memories: rows.map((row) => store.toRecord(row, isWritable(row))),
        next_cursor: hasMore ? String(rows.at(-1)?.key) : null,
      };
    },

    /** Memories of any status that hold any of the terms, the best first. */
    findAnyByTerms(readable: readonly Scope[], terms: readonly string[], limit: number): MemoryRow[] {
      if (terms.length === 0) return [];
      const owners = readable.map(({ id }) => id);
      return byTerms.all({ ...within(readable), limit, words: index.query(owners, terms, "any") });
    },
    /** Memories of any status, deleted ones too, that are no longer as they were first stored. */
    findChanged: (readable: readonly Scope[], limit: number): MemoryRow[] =>
      changed.all({ ...within(readable), limit }),
    /** Those that have, or had, another wording than the one in force, deleted ones too. The last changed come first. */
    listRevised: (readable: readonly Scope[]): RevisedMemory[] => revised.all(within(readable)),
    findByIds: prepareFindByIds(IN_FORCE),
    /** The same for memories of any status. */
    findAnyByIds: prepareFindByIds(IN_SCOPES),
    /** Those that hold for every answer: the pinned ones, then so many wishes about the answers themselves. */
    findStanding: (readable: readonly Scope[], wishes: number): MemoryRow[] => [
      // A project's question brings its own, the account's, its team's, and those of a project that it reads.
      ...standing.all({ ...within(readable), standing: 2, limit: 4 * MOST_PINNED }),
      ...standing.all({ ...within(readable), standing: 1, limit: wishes }),
    ],
    countPinned: (scopeId: string): number =>
      countPinned.get({ now: now(), scopes: JSON.stringify([scopeId]) }) ?? 0,

    /** The memory behind each field of a scope's profile; of several, the one changed last. */
    findProfileFields: (scope: Pick<Scope, "id">): Map<string, MemoryRow> =>
      new Map(profileFields.all(within([scope])).map((row) => [row.profile_field, row])),
    /** The newest first, and fewer where they are very long. */
    listInForce: (readable: readonly Scope[], limit: number): MemoryRow[] =>
      takeWithinLength(
        iterateRows(inForce.all({ ...within(readable), limit })),
        ({ state }) => state.length,
        MOST_IN_FORCE_BYTES,
      ),
    findByTopic: (readable: readonly Scope[], topic: string, limit: number): MemoryRow[] =>
      ofTopic.all({ ...within(readable), topic, limit }),
    countUse: (id: string): void => void noteUse(() => countUse.run(now(), id)),
  };
}
