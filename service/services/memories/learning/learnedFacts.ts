/**
 * Which memories were drawn from which conversation, and when. It follows from the sources of each memory as that is
 * written, whoever decided on it. The words stand in the memories themselves.
 */
import type { LearnedFact } from "#common/api/memory.ts";
import { type MemoryEvidence, tellersOf } from "#common/memory.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccountExport } from "../../accountExport.ts";
import { createConversations } from "../../conversations/conversations.ts";
import { createMemoryScopes } from "../scopes.ts";
import { createMemoryStore, listConversations, type MemoryRow } from "../store.ts";

interface ToldMemory {
  readonly memory_id: string;
  readonly revision: number;
}

type Source = Required<Pick<MemoryEvidence, "source_type" | "source_id" | "relation">>;

const isReworded = ({ source_type, relation }: Source) =>
  relation === "refinement" && source_type !== "conversation";

/** Of how many memories the sources are kept at hand: some 100 bytes each. */
const MOST_KNOWN = 50_000;

export function createLearnedFacts({ db, now, use }: ServiceContext) {
  const [store, scopes] = [use(createMemoryStore), use(createMemoryScopes)];
  const insertRow = () => db.prepare("INSERT INTO learned_facts VALUES (NULL, ?, ?, ?, ?, ?)");
  const addMissing = () => {
    const isKnown = db.prepare("SELECT 1 FROM learned_facts WHERE memory_id = ? AND conversation_id = ?");
    const rows = db.prepare<[], MemoryRow>(
      "SELECT * FROM memories WHERE deleted = 0 AND status <> 'pending_review'",
    );
    for (const row of rows.all())
      for (const conversationId of listConversations([store.stateOf(row)]))
        if (!isKnown.get(row.id, conversationId))
          insertRow().run(row.account_id, conversationId, row.id, row.updated_at, 1);
  };
  migrate(db, "learned-facts", [
    `CREATE TABLE learned_facts (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      conversation_id TEXT NOT NULL, memory_id TEXT NOT NULL REFERENCES memories (id) ON DELETE CASCADE,
      at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX learned_facts_by_account ON learned_facts (account_id, key);
    CREATE INDEX learned_facts_by_conversation ON learned_facts (account_id, conversation_id);
    CREATE INDEX learned_facts_by_memory ON learned_facts (memory_id)`,
    // Of a memory that was known already, and only said again.
    "ALTER TABLE learned_facts ADD COLUMN repeated INTEGER NOT NULL DEFAULT 0",
    addMissing,
    // Earlier versions forgot those that were approved in the inbox.
    addMissing,
  ]);
  const insert = insertRow();
  store.onWritten((row, before, accountId) => {
    if (row.status === "pending_review") return;
    const earlier = before && before.status !== "pending_review" ? [store.stateOf(before)] : [];
    const known = new Set(listConversations(earlier));
    const state = store.stateOf(row);
    for (const conversationId of listConversations([state])) {
      if (known.has(conversationId)) continue;
      const isRepeated = state.words.sources.every(
        ({ source_id, relation }) => source_id !== conversationId || relation === "repetition",
      );
      insert.run(accountId, conversationId, row.id, now(), Number(isRepeated));
    }
  });
  const select = db.prepare<[object], { memory_id: string; conversation_id: string; at: number }>(
    `SELECT memory_id, conversation_id, at FROM learned_facts JOIN memories ON memories.id = memory_id
     WHERE learned_facts.account_id = $accountId AND conversation_id = coalesce($conversationId, conversation_id)
       AND at >= $since AND status = 'active' AND repeated = 0 ORDER BY learned_facts.key DESC LIMIT $limit`,
  );

  const selectSaidInAny = db.prepare<[object], ToldMemory>(
    `SELECT DISTINCT memory_id, revision FROM learned_facts JOIN memories ON memories.id = memory_id
     WHERE learned_facts.account_id = $accountId AND deleted = 0
       AND conversation_id IN (SELECT value FROM json_each($ids))`,
  );
  const selectSaidIn = db
    .prepare<[string, string], string>(
      "SELECT DISTINCT memory_id FROM learned_facts WHERE account_id = ? AND conversation_id = ?",
    )
    .pluck();
  const selectDeletedTellers = db
    .prepare<[object], string>(
      `SELECT DISTINCT conversation_id FROM learned_facts WHERE account_id = $accountId
         AND NOT EXISTS (SELECT 1 FROM conversations WHERE account_id = $accountId AND id = conversation_id)`,
    )
    .pluck();
  const selectAll = db.prepare<[string], object>(
    "SELECT memory_id, conversation_id, at FROM learned_facts WHERE account_id = ? ORDER BY key",
  );
  use(createAccountExport).add((accountId) => ({ learned_facts: selectAll.all(accountId) }));

  use(createConversations).onUnreadable((accountId, conversationId) => {
    for (const id of selectSaidIn.all(accountId, conversationId)) {
      const row = store.find(id);
      if (row) store.forgetQuotes(row, conversationId);
    }
  });

  /** The sources of each memory, which stay the same within a revision. Each question asks for those of all that local chats told. */
  const knownSources = new Map<string, { revision: number; sources: readonly Source[] }>();
  function listSources({ memory_id: id, revision }: ToldMemory): readonly Source[] {
    const known = knownSources.get(id);
    if (known?.revision === revision) return known.sources;
    const row = store.find(id);
    const sources = (row ? store.stateOf(row).words.sources : []).map(
      ({ source_type, source_id = "", relation }) => ({ source_type, source_id, relation }),
    );
    if (knownSources.size >= MOST_KNOWN) knownSources.clear();
    knownSources.set(id, { revision, sources });
    return sources;
  }

  /**
   * Whether a memory says what only the given conversations were told. Whoever rewords it, such as its spelling, tells it to
   * nobody else. Texts that were merged stand beside each other, each with its own teller.
   */
  const saysWhatOnly = (given: ReadonlySet<string>) => (memory: ToldMemory) => {
    const tellers = tellersOf(listSources(memory).filter((source) => !isReworded(source)));
    return (
      tellers.every(({ source_id }) => given.has(source_id)) ||
      (tellers.some(({ relation }) => relation === "merge") &&
        tellers.some(({ source_id, relation }) => relation !== "repetition" && given.has(source_id)))
    );
  };

  /** What a memory said last before the conversation changed it. */
  function findReplaced(
    row: MemoryRow,
    { source_id: changedBy, relation }: MemoryEvidence,
  ): number | undefined {
    if (!["refinement", "merge"].includes(relation)) return undefined;
    return store.revisionsOf(row).find(({ revision_number }) => {
      const state = store.stateAt(row, revision_number);
      return (
        state?.status === "active" &&
        state.words.sources.every(
          ({ source_id, relation }) => source_id !== changedBy || relation === "repetition",
        )
      );
    })?.revision_number;
  }

  return {
    /** The memories for which deleted conversations are the only source, and which nobody else reads. */
    listOrphans(accountId: string, conversationIds: readonly string[]): string[] {
      // What was given to a team is read by others, whom nobody has asked.
      const own = scopes.listReadable(accountId).filter((scope) => !scopes.isShared(scope));
      const given = new Set(conversationIds);
      // Of two that told the same, one may have been deleted long before.
      const deleted = new Set(selectDeletedTellers.all({ accountId }));
      // A request may name 100,000, and the database takes long to read them.
      const tellers = [...deleted].filter((id) => given.has(id));
      return selectSaidInAny
        .all({ accountId, ids: JSON.stringify(tellers) })
        .filter((memory) => tellersOf(listSources(memory)).every(({ source_id }) => deleted.has(source_id)))
        .map(({ memory_id }) => memory_id)
        .filter((memoryId) => own.some(({ id }) => id === store.find(memoryId)?.scope_id));
    },

    /** Whether any memory has been told in the conversation. */
    isSource: (accountId: string, conversationId: string): boolean =>
      selectSaidIn.get(accountId, conversationId) !== undefined,

    /** The memories that say what only these conversations were told. */
    listToldIn: (accountId: string, conversationIds: readonly string[]): string[] =>
      selectSaidInAny
        .all({ accountId, ids: JSON.stringify(conversationIds) })
        .filter(saysWhatOnly(new Set(conversationIds)))
        .map(({ memory_id }) => memory_id),

    /** Those that still hold, the newest first. */
    list(
      accountId: string,
      {
        conversationId,
        since = 0,
        limit,
      }: { conversationId?: string | undefined; since?: number; limit: number },
    ): LearnedFact[] {
      return select
        .all({ accountId, conversationId: conversationId ?? null, since, limit })
        .flatMap(({ memory_id, conversation_id, at }) => {
          const row = store.find(memory_id);
          const state = row && store.stateOf(row);
          // It may have been moved to a team that its author has left.
          if (!state || !scopes.isReadable(accountId, state.scope)) return [];
          const { summary, body, sources } = state.words;
          const told = tellersOf(sources).findLast(({ source_id }) => source_id === conversation_id);
          // What it told has been corrected since.
          if (!told) return [];
          const quote = told.evidence_json;
          const restores = findReplaced(row, told);
          return {
            ...{
              memory_id,
              revision: row.revision,
              conversation_id,
              learned_at: isoDate(at),
              text: typeof body === "string" ? body : summary,
            },
            ...(typeof quote === "string" && { quote }),
            ...(restores && { restores }),
          };
        });
    },
  };
}
