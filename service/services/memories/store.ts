/** The tables of memory. Contents are encrypted; every write is a revision with a copy of the state that it made. */
import { randomUUID } from "node:crypto";
import { FOLDING } from "#common/foldText.ts";
import {
  type MemoryRecord,
  type MemoryRevision,
  type MemoryScopeType,
  type MemoryStatus,
  memoryBodyText,
} from "#common/memory.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { traceFact } from "#node/recall/retiredFacts.ts";
import { splitWords } from "#node/recall/splitWords.ts";
import { ANSWER_STYLE } from "#node/recall/topics.ts";
import { tellingTermsOf } from "#node/recall/words.ts";
import { rewriteOnce } from "#node/rewriteOnce.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountRemoval } from "../accountRemoval.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { createBlindIndex } from "../search/blindIndex.ts";
import { eraseWords, forgetQuotes, keepChatsPrivate, type MemoryState } from "./memoryState.ts";
import { createMemoryScopes } from "./scopes.ts";
import { nestWords } from "./stateSteps.ts";

const STEPS = [
  `CREATE TABLE memories (
    key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    scope_type TEXT NOT NULL, scope_id TEXT NOT NULL, project_id TEXT REFERENCES projects (id) ON DELETE CASCADE,
    team_id TEXT REFERENCES spaces ON DELETE CASCADE, status TEXT NOT NULL, standing INTEGER NOT NULL,
    deleted INTEGER NOT NULL, revision INTEGER NOT NULL, topics TEXT NOT NULL, source_tool TEXT NOT NULL,
    trust REAL NOT NULL, profile_field TEXT, expires_at INTEGER, use_count INTEGER NOT NULL DEFAULT 0,
    last_used_at INTEGER, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, state BLOB NOT NULL
  ) STRICT;
  CREATE INDEX memories_by_scope ON memories (scope_id, key);
  CREATE INDEX memories_by_status ON memories (scope_id, status, key);
  CREATE INDEX memories_standing ON memories (scope_id, status, standing, key) WHERE standing > 0;
  CREATE INDEX memories_by_account ON memories (account_id);
  CREATE INDEX memories_by_project ON memories (project_id) WHERE project_id IS NOT NULL;
  CREATE INDEX memories_by_team ON memories (team_id) WHERE team_id IS NOT NULL;
  CREATE TABLE memory_revisions (
    memory_key INTEGER NOT NULL REFERENCES memories ON DELETE CASCADE, number INTEGER NOT NULL,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, action TEXT NOT NULL, rationale TEXT NOT NULL,
    created_at INTEGER NOT NULL, state BLOB NOT NULL, PRIMARY KEY (memory_key, number)
  ) STRICT;
  CREATE INDEX memory_revisions_by_account ON memory_revisions (account_id);
  CREATE VIRTUAL TABLE memory_words USING fts5(tokens, content = '', contentless_delete = 1);
  CREATE TRIGGER memories_deleted AFTER DELETE ON memories BEGIN
    DELETE FROM memory_words WHERE rowid = old.key;
  END`,
];

/** A state and when it began. */
export type DatedState = MemoryState & { readonly since: number };

export interface MemoryRow {
  readonly key: number;
  readonly id: string;
  /** Whose key encrypts it, and with whom it goes. */
  readonly account_id: string;
  readonly scope_type: MemoryScopeType;
  readonly scope_id: string;
  readonly status: MemoryStatus;
  readonly revision: number;
  readonly use_count: number;
  readonly last_used_at: number | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly state: Buffer;
}

/** Hears of a memory's new revision, within its transaction, of the one before, and of who made it. */
type Listener = (row: MemoryRow, before: MemoryRow | undefined, accountId: string) => void;

export interface Change {
  readonly accountId: string;
  /** For a new memory; random unless it is given. */
  readonly newId?: string | undefined;
  readonly isNewOwner?: boolean;
  readonly action: string;
  readonly rationale: string;
}

/** The confidence of what the user typed as a memory. */
export const WORD_FOR_WORD = 1;

const LONGEST_PREFIX = 10;

/**
 * Of one memory: hundreds of its earlier versions, or dozens of the longest. Beyond that the oldest go, since whatever changes
 * or compares them reads them all.
 */
const MOST_HISTORY_BYTES = 4 * 1_024 * 1_024;
/** Hundreds of sentences. */
export const MOST_COMPARED_CHARACTERS = 100_000;

/** The library is searched while one types, so the index holds the beginnings of words too. */
export const prefixTerm = (word: string): string => `^${word.slice(0, LONGEST_PREFIX)}`;
/** A changed memory is also found by the telling words of its earlier revisions. */
export const revisedTerm = (term: string): string => `~${term}`;

/** A memory's words, with the name of its profile field or the title that it was shared under. */
export function textOfMemory({ words: { summary, body } }: Pick<MemoryState, "words">): string {
  const text = memoryBodyText(body);
  return text.startsWith(summary.replace(/…$/, "")) ? text : `${summary}: ${text}`;
}

/** What a memory has said, the latest wording first: as much as is compared with other texts. */
export const listWordings = (states: readonly MemoryState[]): string[] =>
  takeWithinLength(
    new Set(states.map(textOfMemory).reverse()),
    (wording) => wording.length,
    MOST_COMPARED_CHARACTERS,
  );

/** The conversations that a memory was learned from. */
export const listConversations = (states: readonly MemoryState[]): string[] => [
  ...new Set(
    states.flatMap(({ words: { sources } }) =>
      sources.flatMap(({ source_type, source_id }) =>
        source_type === "conversation" && source_id ? source_id : [],
      ),
    ),
  ),
];

function prefixesOf(state: MemoryState): string[] {
  const prefixes = [...new Set(splitWords(textOfMemory(state)))].flatMap((word) =>
    Array.from({ length: Math.min(word.length, LONGEST_PREFIX) }, (_, at) =>
      prefixTerm(word.slice(0, at + 1)),
    ),
  );
  return [...new Set(prefixes)];
}

export function createMemoryStore({ db, now, log, use }: ServiceContext) {
  const [encryption, index] = [use(createEncryption), use(createBlindIndex)];
  const scopes = use(createMemoryScopes);
  use(createConversations);
  migrate(db, "memories", STEPS);
  const listeners: Listener[] = [];

  const upsert = db.prepare<[object], MemoryRow>(
    `INSERT INTO memories (id, account_id, scope_type, scope_id, project_id, team_id, status, standing, deleted,
       revision, topics, source_tool, trust, profile_field, expires_at, created_at, updated_at, state)
     VALUES ($id, $ownerId, $scopeType, $scopeId, $projectId, $teamId, $status, $standing, $deleted, 1, $topics,
       $sourceTool, $trust, $profileField, $expiresAt, $now, $now, $state)
     ON CONFLICT (id) DO UPDATE SET account_id = $ownerId, scope_type = $scopeType, scope_id = $scopeId,
       project_id = $projectId, team_id = $teamId, status = $status, standing = $standing, deleted = $deleted,
       revision = revision + 1, topics = $topics, trust = $trust, profile_field = $profileField,
       expires_at = $expiresAt, updated_at = $now, state = $state
     RETURNING *`,
  );
  const putWords = db.prepare("INSERT OR REPLACE INTO memory_words (rowid, tokens) VALUES (?, ?)");
  const addRevision = db.prepare("INSERT INTO memory_revisions VALUES (?, ?, ?, ?, ?, ?, ?)");
  const dropOldest = db.prepare<[object]>(
    `DELETE FROM memory_revisions WHERE memory_key = $key AND number < $latest AND number <= (
       SELECT max(number) FROM (
         SELECT number, sum(octet_length(state)) OVER (ORDER BY number DESC) AS bytes
         FROM memory_revisions WHERE memory_key = $key
       ) WHERE bytes > ${MOST_HISTORY_BYTES}
     )`,
  );
  const sumHistory = db
    .prepare<[number], number>("SELECT total(octet_length(state)) FROM memory_revisions WHERE memory_key = ?")
    .pluck();
  const one = db.prepare<[string], MemoryRow>("SELECT * FROM memories WHERE id = ?");
  const drop = db.prepare("DELETE FROM memories WHERE id = ?");
  const revisions = db.prepare<[number], Omit<MemoryRevision, "created_at"> & { created_at: number }>(
    `SELECT number AS revision_number, action, rationale, created_at FROM memory_revisions
     WHERE memory_key = ? ORDER BY number DESC`,
  );
  const revision = db.prepare<[number, number], Pick<MemoryRow, "account_id" | "state">>(
    "SELECT account_id, state FROM memory_revisions WHERE memory_key = ? AND number = ?",
  );

  const states = db.prepare<[number], Pick<MemoryRow, "account_id" | "state" | "created_at">>(
    "SELECT account_id, state, created_at FROM memory_revisions WHERE memory_key = ? ORDER BY number",
  );

  const overwriteRevision = db.prepare(
    "UPDATE memory_revisions SET account_id = ?, state = ? WHERE memory_key = ? AND number = ?",
  );
  const overwrite = db.prepare("UPDATE memories SET state = ? WHERE key = ?");
  const revisionStates = db.prepare<[number], Pick<MemoryRow, "account_id" | "state"> & { number: number }>(
    "SELECT number, account_id, state FROM memory_revisions WHERE memory_key = ?",
  );

  const stateOf = ({ account_id, state }: Pick<MemoryRow, "account_id" | "state">): MemoryState =>
    encryption.decryptJson(account_id, state);

  const listStates = (row: MemoryRow): DatedState[] =>
    states.all(row.key).map(({ created_at, ...sealed }) => ({ ...stateOf(sealed), since: created_at }));

  migrate(db, "memory-state", [() => nestWords(db, { read: stateOf, write: encryption.encryptJson })]);

  function indexWords(row: MemoryRow, state: MemoryState, earlier: readonly MemoryState[]): void {
    // By its former words, of which nothing else is left, a deleted memory is known when somebody says it again.
    if (state.deleted && earlier.length > 0 && earlier.every(({ deleted }) => deleted)) return;
    const revised = new Set(listWordings(earlier).flatMap((wording) => [...tellingTermsOf(wording).keys()]));
    putWords.run(
      row.key,
      index.entry(row.scope_id, [...prefixesOf(state), ...[...revised].map(revisedTerm)]),
    );
  }

  // Earlier versions knew only English filler words, and other stems.
  const indexRevisedAnew = () => {
    for (const row of db.prepare<[], MemoryRow>("SELECT * FROM memories WHERE revision > 1").all())
      indexWords(row, stateOf(row), listStates(row));
  };
  migrate(db, "memory-words", [indexRevisedAnew]);
  const byKey = db.prepare<[number], MemoryRow>("SELECT * FROM memories WHERE key = ?");
  // Earlier versions knew words by their accents.
  rewriteOnce(db, {
    name: `fold-memories-${FOLDING}`,
    table: "memories",
    rewrite(key) {
      const row = byKey.get(key);
      if (row) indexWords(row, stateOf(row), row.revision > 1 ? listStates(row) : []);
    },
  }).catch((failure) => log(`Some memories are found by their accents only: ${messageOf(failure)}`));

  /** Also as it is shown: earlier versions have stored such quotes. */
  const hideChats = (state: MemoryState): MemoryState =>
    scopes.isShared(state.scope) ? keepChatsPrivate(state) : state;

  const write = db.transaction((before: MemoryRow | undefined, given: MemoryState, change: Change) => {
    const { type, id, projectId } = given.scope;
    const state = hideChats({ ...given, scope: { type, id, projectId } });
    // Who takes a memory into another scope becomes its owner, or it would go with the first author's account.
    const ownerId = before?.scope_id === id && !change.isNewOwner ? before.account_id : change.accountId;
    const sealed = encryption.encryptJson(ownerId, state);
    const row = upsert.get({
      id: before?.id ?? change.newId ?? randomUUID(),
      ownerId,
      scopeType: type,
      scopeId: id,
      projectId,
      teamId: type === "team" ? id : null,
      status: state.status,
      standing: state.pinned ? 2 : Number(state.words.topics.includes(ANSWER_STYLE)),
      deleted: Number(state.deleted),
      topics: JSON.stringify(state.words.topics),
      sourceTool: state.sourceTool,
      trust: state.trust,
      profileField: state.words.profileField,
      expiresAt: state.expiresAt,
      now: now(),
      state: sealed,
    }) as MemoryRow;
    // A team reads a candidate as its author has approved it, and never what they have edited out of it.
    if (before?.status === "pending_review" && scopes.isShared(state.scope))
      for (const { number } of revisionStates.all(row.key))
        overwriteRevision.run(ownerId, sealed, row.key, number);
    indexWords(row, state, before ? listStates(before) : []);
    addRevision.run(row.key, row.revision, ownerId, change.action, change.rationale, now(), sealed);
    dropOldest.run({ key: row.key, latest: row.revision });
    for (const listener of listeners) listener(row, before, change.accountId);
    return row;
  });

  /** The key under which the words of a scope's deleted memories are hashed. Its readers' computers get it too. */
  const traceKeyOf = (scopeId: string) => encryption.deriveSecret(`deleted memories ${scopeId}`);

  /** The last revision. Of the earlier ones only number, action, time and reason stay. */
  const erase = db.transaction((row: MemoryRow, change: Change): void => {
    const earlier = listStates(row);
    const scopeOf = new Map(earlier.map((state) => [textOfMemory(state), state.scope.id]));
    const erased = write(
      row,
      eraseWords(stateOf(row), {
        traces: listWordings(earlier).map((wording) => {
          const scopeId = scopeOf.get(wording);
          return {
            ...traceFact(wording, "", traceKeyOf(row.scope_id)),
            ...(scopeId !== row.scope_id && { scopeId }),
          };
        }),
        saidIn: listConversations(earlier),
      }),
      change,
    );
    for (const { number } of revisionStates.all(row.key))
      overwriteRevision.run(erased.account_id, erased.state, row.key, number);
  });

  const selectShared = db.prepare<[object], MemoryRow & { heir: string }>(
    `SELECT memories.*, (SELECT account_id FROM space_members JOIN accounts ON accounts.id = account_id
         WHERE space_id = coalesce(memories.team_id, projects.team_id) AND account_id != $accountId AND NOT is_shut_out
         ORDER BY role NOT IN ('admin', 'parent', 'lead'), role != 'project_admin', role != 'member', key LIMIT 1) AS heir
     FROM memories LEFT JOIN projects ON projects.id = memories.project_id
     WHERE memories.account_id = $accountId AND status <> 'pending_review' AND heir NOT NULL LIMIT $rows`,
  );
  const rationale = "The account of whoever kept it was deleted";
  /** What a team knows together outlasts the account under whose key it was encrypted. A candidate was its author's alone. */
  const passOnSome = db.transaction((accountId: string, rows: number): number => {
    const shared = selectShared.all({ accountId, rows });
    for (const { heir, ...row } of shared) {
      for (const { number, ...sealed } of revisionStates.all(row.key)) {
        const state = stateOf(sealed);
        // What it said while it was the person's own was never the team's.
        const left = state.scope.id === row.scope_id ? state : eraseWords(state, { traces: [], saidIn: [] });
        overwriteRevision.run(heir, encryption.encryptJson(heir, left), row.key, number);
      }
      write(row, stateOf(row), { accountId: heir, isNewOwner: true, action: "pass on", rationale });
    }
    return shared.length;
  });
  use(createAccountRemoval).addRelease(passOnSome);

  const forgetIn = db.transaction((row: MemoryRow, conversationId: string): void => {
    for (const { number, ...sealed } of revisionStates.all(row.key)) {
      const state = forgetQuotes(stateOf(sealed), conversationId);
      const next = encryption.encryptJson(sealed.account_id, state);
      overwriteRevision.run(sealed.account_id, next, row.key, number);
      if (number === row.revision) overwrite.run(next, row.key);
    }
  });

  // Earlier versions kept the words of a deleted memory.
  migrate(db, "memory-erasure", [
    () => {
      const deleted = db.prepare<[], MemoryRow>("SELECT * FROM memories WHERE deleted = 1").all();
      for (const row of deleted)
        erase(row, {
          accountId: row.account_id,
          action: "erase",
          rationale: "The words of a deleted memory",
        });
    },
  ]);

  return {
    stateOf,
    erase: (row: MemoryRow, change: Change): void => erase(row, change),
    onWritten: (listener: Listener) => void listeners.push(listener),
    find: (id: string): MemoryRow | undefined => one.get(id.toLowerCase()),
    insert: (state: MemoryState, change: Change): MemoryRow => write(undefined, state, change),
    /** Writes the next revision. Fields that `state` does not name stay. */
    revise: (row: MemoryRow, state: Partial<MemoryState>, change: Change): MemoryRow =>
      write(row, { ...stateOf(row), ...state }, change),
    /** Without the words of a conversation that was deleted. What the memory itself says stays. */
    forgetQuotes: (row: MemoryRow, conversationId: string): void => forgetIn(row, conversationId),
    /** Only for a candidate that was never remembered: a memory keeps its history. */
    discard: (id: string): void => void drop.run(id),

    revisionsOf: (row: MemoryRow): MemoryRevision[] =>
      revisions.all(row.key).map((entry) => ({ ...entry, created_at: isoDate(entry.created_at) })),

    /** The state after each revision, the first one first. */
    listStates,
    /** How much `listStates` reads. */
    sumHistory: (row: MemoryRow): number => sumHistory.get(row.key) ?? 0,
    traceKeyOf,

    stateAt(row: MemoryRow, number: number): MemoryState | undefined {
      const found = revision.get(row.key, number);
      return found && stateOf(found);
    },

    toRecord(row: MemoryRow, scopeIsWritable: boolean): MemoryRecord {
      const state = hideChats(stateOf(row));
      return {
        id: row.id,
        summary: state.words.summary,
        body: state.words.body,
        scope_type: row.scope_type,
        scope_id: row.scope_id,
        status: row.status,
        pinned: state.pinned,
        current_revision: row.revision,
        topics_json: [...state.words.topics],
        source_tool: state.sourceTool,
        sources: [...state.words.sources],
        trust: state.trust,
        confidence: state.confidence ?? WORD_FOR_WORD,
        ...(state.kind && { kind: state.kind }),
        ...(state.deleted && { deleted: true }),
        authority: state.authority,
        sensitivity: state.sensitive ? "sensitive" : "private",
        expires_at: state.expiresAt === null ? null : isoDate(state.expiresAt),
        use_count: row.use_count,
        last_used_at: row.last_used_at === null ? null : isoDate(row.last_used_at),
        created_at: isoDate(row.created_at),
        updated_at: isoDate(row.updated_at),
        said_at: isoDate(state.saidAt),
        can_mutate: scopeIsWritable && !state.deleted && row.status !== "pending_review",
      };
    },
  };
}
