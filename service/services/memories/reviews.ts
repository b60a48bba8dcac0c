/** Candidates that wait for their author's decision. None of them is used in an answer before it is approved. */
import { randomUUID } from "node:crypto";
import {
  MEMORY_REVIEW_STATES,
  type MemoryDecision,
  type MemoryEvidence,
  type MemoryReview,
  type MemoryReviewState,
  memoryBodyText,
} from "#common/memory.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { describeDays } from "#node/recall/passages.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest, notFound, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { standsIn } from "./learning/ownWords.ts";
import { mayReplace } from "./learning/statements.ts";
import { createMemories } from "./memories.ts";
import { eraseWords, forgetQuotes, type MemoryState } from "./memoryState.ts";
import { isValueOf } from "./profileSchemas.ts";
import { createRetiredWordings } from "./retiredWordings.ts";
import { createMemoryScopes, givenToTeam } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { nestState } from "./stateSteps.ts";
import { type Change, createMemoryStore, type MemoryRow, textOfMemory, WORD_FOR_WORD } from "./store.ts";
import { createTopicPolicies } from "./topicPolicies.ts";
import { createWording, type Wording } from "./wording.ts";

interface Candidate {
  /** The record that waits with the status `pending_review`, or the one that would be corrected. */
  readonly memoryId: string;
  readonly isCorrection: boolean;
  readonly proposed: MemoryState;
  readonly evidence: MemoryEvidence;
  /** Where else it was said while it waited. */
  readonly saidAgain?: readonly MemoryEvidence[];
}

interface ReviewRow {
  readonly id: string;
  readonly account_id: string;
  readonly reason: string;
  readonly state: MemoryReviewState;
  readonly decision: MemoryDecision | null;
  readonly updated_at: number;
  readonly candidate: Buffer;
}

export interface Decision {
  readonly decision: MemoryDecision;
  readonly rationale: string;
  readonly content?: string | undefined;
  readonly target_memory_id?: string | undefined;
  readonly scope_type?: string | undefined;
}

/** The reason of a candidate that says otherwise than the memory which it would correct. */
export const CONTRADICTION = "contradicts_a_memory";
/** The reason of a candidate that its user may have said or only handed over. */
export const MAY_BE_QUOTED = "may_be_quoted";
const LISTED = 200;
const MOST_LISTED_BYTES = 4 * 1_024 * 1_024;
/** Of the statements that contradict one memory, the latest. Each question that draws on it reads them. */
const MOST_COMPARED_BYTES = 1_024 * 1_024;
const KEPT_EVIDENCE = 50;
const NAMED_DISPUTES = 3;

/**
 * Whether both hold, the candidate and what its memory says by now. A statement of a chat can be about a part of the memory; who
 * corrects it themselves writes all of it anew.
 */
const canStandBeside = ({ proposed, evidence }: Candidate, present: string, contradicted: string): boolean =>
  evidence.source_type === "conversation" &&
  !mayReplace(memoryBodyText(proposed.words.body), present, contradicted);

/** Where it was said. What the user has edited out must not live on as a quote. */
const listEvidence = (
  { evidence, saidAgain = [] }: Pick<Candidate, "evidence" | "saidAgain">,
  edited: string | undefined,
): MemoryEvidence[] =>
  [evidence, ...saidAgain].map((one) => (edited === undefined ? one : { ...one, evidence_json: undefined }));

/**
 * New words for a memory put it back in force, also after it had expired or was withdrawn. What was delicate stays so: its
 * words alone may not show it.
 */
export const reword = (
  state: MemoryState,
  { sensitive, ...wording }: Wording,
  evidence: readonly MemoryEvidence[],
  saidAt: number,
): MemoryState => ({
  ...state,
  words: { ...state.words, ...wording, sources: [...state.words.sources, ...evidence].slice(-KEPT_EVIDENCE) },
  ...{ sensitive: sensitive || state.sensitive, saidAt },
  status: "active",
  expiresAt: null,
});

export function createMemoryReviews({ db, now, use }: ServiceContext) {
  const [store, memories, scopes] = [use(createMemoryStore), use(createMemories), use(createMemoryScopes)];
  const [encryption, prepareWording] = [use(createEncryption), use(createWording)];
  const [policies, search] = [use(createTopicPolicies), use(createMemorySearch)];
  const retiredWordings = use(createRetiredWordings);
  const candidateOf = (row: ReviewRow): Candidate => encryption.decryptJson(row.account_id, row.candidate);
  const addSource = (reviewId: string, { source_type, source_id }: MemoryEvidence) => {
    if (source_type === "conversation" && source_id)
      db.prepare("INSERT OR IGNORE INTO memory_review_sources VALUES (?, ?)").run(source_id, reviewId);
  };
  migrate(db, "memory-reviews", [
    `CREATE TABLE memory_reviews (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      reason TEXT NOT NULL, state TEXT NOT NULL, decision TEXT, updated_at INTEGER NOT NULL, candidate BLOB NOT NULL
    ) STRICT;
    CREATE INDEX memory_reviews_by_state ON memory_reviews (account_id, state, key)`,
    `ALTER TABLE memory_reviews ADD COLUMN memory_id TEXT;
    ALTER TABLE memory_reviews ADD COLUMN target_id TEXT;
    CREATE INDEX memory_reviews_by_memory ON memory_reviews (memory_id);
    CREATE INDEX memory_reviews_by_target ON memory_reviews (target_id) WHERE target_id NOT NULL`,
    () => {
      const name = db.prepare("UPDATE memory_reviews SET memory_id = ? WHERE id = ?");
      for (const row of db.prepare<[], ReviewRow>("SELECT * FROM memory_reviews").all())
        name.run(candidateOf(row).memoryId, row.id);
    },
    () => {
      const put = db.prepare("UPDATE memory_reviews SET candidate = ? WHERE id = ?");
      for (const row of db.prepare<[], ReviewRow>("SELECT * FROM memory_reviews").all()) {
        const candidate = candidateOf(row);
        const proposed = nestState(candidate.proposed as never, row.updated_at);
        put.run(encryption.encryptJson(row.account_id, { ...candidate, proposed }), row.id);
      }
    },
    `CREATE TABLE memory_review_sources (
      conversation_id TEXT NOT NULL, review_id TEXT NOT NULL REFERENCES memory_reviews (id) ON DELETE CASCADE,
      PRIMARY KEY (conversation_id, review_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX memory_review_sources_by_review ON memory_review_sources (review_id)`,
    () => {
      for (const row of db.prepare<[], ReviewRow>("SELECT * FROM memory_reviews").all())
        addSource(row.id, candidateOf(row).evidence);
    },
    `ALTER TABLE memory_reviews ADD COLUMN said_at REAL;
    CREATE INDEX memory_reviews_waiting ON memory_reviews (memory_id, said_at) WHERE state = 'pending'`,
    () => {
      const date = db.prepare("UPDATE memory_reviews SET said_at = ? WHERE id = ?");
      const waiting = db.prepare<[], ReviewRow>("SELECT * FROM memory_reviews WHERE state = 'pending'");
      for (const row of waiting.all()) date.run(candidateOf(row).proposed.saidAt, row.id);
    },
  ]);
  const insert = db.prepare(
    `INSERT INTO memory_reviews (id, account_id, reason, state, updated_at, candidate, memory_id, said_at)
     VALUES (?, ?, ?, 'pending', ?, ?, ?, ?)`,
  );
  const dropOfMemory = db.prepare("DELETE FROM memory_reviews WHERE memory_id = $id OR target_id = $id");
  const one = db.prepare<[string, string], ReviewRow>(
    "SELECT * FROM memory_reviews WHERE account_id = ? AND id = ?",
  );
  const inState = db.prepare<[string, string, number], ReviewRow>(
    "SELECT * FROM memory_reviews WHERE account_id = ? AND state = ? ORDER BY key DESC LIMIT ?",
  );
  const idsInState = db
    .prepare<[string, string], string>(
      "SELECT id FROM memory_reviews WHERE account_id = ? AND state = ? ORDER BY key DESC",
    )
    .pluck();
  const countInState = db
    .prepare<[string, string], number>(
      "SELECT count(*) FROM memory_reviews WHERE account_id = ? AND state = ?",
    )
    .pluck();
  /** Of a memory that is remembered, these are the statements that would correct it. */
  const waitingFor = db.prepare<[string], ReviewRow>(
    "SELECT * FROM memory_reviews WHERE memory_id = ? AND state = 'pending' ORDER BY key DESC",
  );
  const settle = db.prepare(
    "UPDATE memory_reviews SET state = ?, decision = ?, updated_at = ?, target_id = ? WHERE id = ?",
  );
  const settleSaidBefore = db.prepare(
    `UPDATE memory_reviews SET state = 'approved', decision = 'authoritative', updated_at = $now, target_id = $memoryId
     WHERE memory_id = $memoryId AND state = 'pending' AND said_at < $saidAt`,
  );

  const saidIn = db.prepare<[string, string], ReviewRow>(
    `SELECT memory_reviews.* FROM memory_review_sources JOIN memory_reviews ON id = review_id
     WHERE conversation_id = ? AND account_id = ?`,
  );
  const put = db.prepare("UPDATE memory_reviews SET candidate = ? WHERE id = ?");
  const move = db.prepare("UPDATE memory_reviews SET memory_id = ? WHERE id = ?");
  const date = db.prepare("UPDATE memory_reviews SET said_at = ? WHERE id = ?");
  const drop = db.prepare("DELETE FROM memory_reviews WHERE id = ?");

  /** What a chat has told since is another fact, and no chat is read twice. What was typed as a correction goes with its memory. */
  function letStandAlone(row: ReviewRow): void {
    const candidate = candidateOf(row);
    const { proposed, evidence } = candidate;
    if (!candidate.isCorrection || evidence.source_type !== "conversation") return;
    if (retiredWordings.isDeleted(row.account_id, textOfMemory(proposed))) return;
    // As if the chat had been read after the deletion: no chat adds to a team's memory. The project may have gone, too.
    const isOwn = !scopes.isShared(proposed.scope) && scopes.isReadable(row.account_id, proposed.scope);
    const own = { type: "individual", id: row.account_id, projectId: null } as const;
    const alone = { ...standAlone(proposed, evidence), scope: isOwn ? proposed.scope : own };
    const change = { accountId: row.account_id, action: "conversation", rationale: "" };
    const { id: memoryId } = store.insert(alone, change);
    const left: Candidate = { ...candidate, memoryId, isCorrection: false, proposed: alone };
    put.run(encryption.encryptJson(row.account_id, left), row.id);
    move.run(memoryId, row.id);
  }
  // A decided candidate still holds the words that it brought into a memory.
  memories.onErased((id) => {
    for (const row of waitingFor.all(id)) letStandAlone(row);
    dropOfMemory.run({ id });
  });
  // A candidate goes with the only conversation in which it was said; nobody has decided to keep it.
  use(createConversations).onUnreadable((accountId, conversationId) => {
    for (const row of saidIn.all(conversationId, accountId)) {
      const { evidence, saidAgain = [], ...candidate } = candidateOf(row);
      const [next, ...others] = [evidence, ...saidAgain].filter(
        ({ source_id }) => source_id !== conversationId,
      );
      if (next && row.state === "pending") {
        const proposed = forgetQuotes(candidate.proposed, conversationId);
        const left = { ...candidate, proposed, evidence: next, saidAgain: others };
        put.run(encryption.encryptJson(accountId, left), row.id);
        continue;
      }
      drop.run(row.id);
      if (row.state === "pending" && !candidate.isCorrection) store.discard(candidate.memoryId);
    }
  });

  /** Only that there was a decision stays known. */
  function eraseCandidate(row: ReviewRow): void {
    const { memoryId, isCorrection, proposed, evidence } = candidateOf(row);
    const { evidence_json: _, ...rest } = evidence;
    const empty = { traces: [], saidIn: [] };
    const left: Candidate = { memoryId, isCorrection, proposed: eraseWords(proposed, empty), evidence: rest };
    put.run(encryption.encryptJson(row.account_id, left), row.id);
  }

  function requireReview(accountId: string, id: string): ReviewRow {
    const row = one.get(accountId, id);
    if (!row) throw notFound("That review does not exist.");
    return row;
  }

  /**
   * Whether a candidate would correct what its memory no longer says: another correction came first, and both hold. Who wrote
   * "We broke up, and I moved to Oslo" keeps the one when they approve the other.
   */
  function standsBeside({ updated_at: queuedAt }: ReviewRow, candidate: Candidate): boolean {
    const row = candidate.isCorrection ? store.find(candidate.memoryId) : undefined;
    if (!row || row.updated_at <= queuedAt) return false;
    const present = textOfMemory(store.stateOf(row));
    const before = store.listStates(row).findLast(({ since }) => since <= queuedAt);
    const contradicted = before && textOfMemory(before);
    return (
      contradicted !== undefined &&
      contradicted !== present &&
      canStandBeside(candidate, present, contradicted)
    );
  }

  function toReview(row: ReviewRow): MemoryReview {
    const candidate = candidateOf(row);
    const { memoryId, proposed, evidence } = candidate;
    const isPending = row.state === "pending";
    const isCorrection = candidate.isCorrection && !(isPending && standsBeside(row, candidate));
    const target = isCorrection && isPending ? store.find(memoryId) : undefined;
    const present = target && store.stateOf(target);
    const known = present && scopes.isReadable(row.account_id, present.scope) ? present : undefined;
    // Where its words will stand: the memory may have been moved to a team meanwhile.
    const { scope } = present ?? proposed;
    return {
      id: row.id,
      reason: row.reason,
      scopeType: scopes.isShared(scope) ? "team" : scope.type,
      sourceTool: proposed.sourceTool,
      state: row.state,
      updatedAt: isoDate(row.updated_at),
      resolutionAction: row.decision,
      candidate: {
        content: proposed.words.body,
        saidAt: isoDate(proposed.saidAt),
        targetMemoryId: isCorrection ? memoryId : null,
        ...(known && { known: { content: known.words.body, saidAt: isoDate(known.saidAt) } }),
        relation: evidence.relation,
        confidence: proposed.confidence ?? WORD_FOR_WORD,
        trust: proposed.trust,
        sensitivity: proposed.sensitive ? "sensitive" : "private",
        citations: [{ authority: evidence.authority, quote: memoryBodyText(evidence.evidence_json) }],
      },
    };
  }

  /** The decision is the consent that was missing; a topic set to "never" meanwhile still refuses. */
  function wordFor(
    accountId: string,
    row: MemoryRow,
    { proposed }: Candidate,
    draft: { content: unknown; title?: string | undefined; topics?: readonly string[] | undefined },
    profileField = store.stateOf(row).words.profileField,
  ): Wording {
    const known = { scopeType: row.scope_type, profileField, declaredSensitive: proposed.sensitive };
    return prepareWording(accountId, { ...draft, ...known }).wording;
  }

  /** Newer words have taken the memory's place. What was said before them must not replace them with one more click. */
  const settleOlder = (memoryId: string, saidAt: number): void =>
    void settleSaidBefore.run({ memoryId, saidAt, now: now() });

  /** The same after an approval, which decides on nothing that can stand beside the approved words. */
  function settleReplaced(memoryId: string, saidAt: number, text: string, contradicted: string): void {
    const waiting = takeWithinLength(
      waitingFor.iterate(memoryId),
      ({ candidate }) => candidate.length,
      MOST_COMPARED_BYTES,
    );
    for (const row of waiting) {
      const candidate = candidateOf(row);
      if (candidate.proposed.saidAt < saidAt && !canStandBeside(candidate, text, contradicted))
        settle.run("approved", "authoritative", now(), memoryId, row.id);
    }
  }

  const standAlone = (proposed: MemoryState, evidence: MemoryEvidence): MemoryState => ({
    ...proposed,
    words: { ...proposed.words, sources: [evidence], profileField: null },
    status: "pending_review",
    pinned: false,
  });

  /** Returns the id of the memory that has the candidate's words. */
  function accept(
    review: ReviewRow,
    candidate: Candidate,
    edited: string | undefined,
    change: Change,
  ): string {
    const { memoryId, proposed, evidence } = candidate;
    // Another value of the same field was approved while this one waited, and a field has one.
    const { profileField: filled } = proposed.words;
    const filling = filled && !candidate.isCorrection && search.findProfileFields(proposed.scope).get(filled);
    if (filling) {
      const id = accept(review, { ...candidate, memoryId: filling.id, isCorrection: true }, edited, change);
      store.discard(memoryId);
      return id;
    }
    const isBeside = standsBeside(review, candidate);
    const isCorrection = candidate.isCorrection && !isBeside;
    const row = isBeside
      ? store.insert(standAlone(proposed, evidence), change)
      : isCorrection
        ? memories.requireChangeable(change.accountId, memoryId)
        : store.find(memoryId);
    if (!row) throw notFound("The project or team of this candidate no longer exists.");
    scopes.admit(change.accountId, row.scope_type, row.scope_id, "write");
    const { body: content, summary: title, topics } = proposed.words;
    const draft = edited === undefined ? { content, title, topics } : { content: edited };
    const state = store.stateOf(row);
    const field = state.words.profileField;
    // What a chat has said may be a sentence in place of a number, unless its user has made a number of it.
    const isValue = field && (proposed.words.profileField || isValueOf(row.scope_type, field, draft.content));
    const profileField = isValue ? field : null;
    const wording = wordFor(change.accountId, row, candidate, draft, profileField);
    const quoted = listEvidence(candidate, edited);
    const text = memoryBodyText(wording.body);
    const before = {
      ...state.words,
      names: proposed.words.names.filter(({ name }) => text.includes(name)),
      profileField,
      ...(!isCorrection && { sources: [] }),
    };
    const next = reword({ ...state, words: before }, wording, quoted, proposed.saidAt);
    // The user has vouched for it.
    store.revise(row, { ...next, confidence: WORD_FOR_WORD, kind: proposed.kind }, change);
    if (isCorrection) settleReplaced(memoryId, proposed.saidAt, text, textOfMemory(state));
    return row.id;
  }

  /** Returns the id of the memory that the decision was about. */
  function applyDecision(
    review: ReviewRow,
    { decision, content, target_memory_id }: Decision,
    change: Change,
  ): string | undefined {
    const candidate = candidateOf(review);
    if (decision === "approve") return accept(review, candidate, undefined, change);
    if (decision === "edit") return accept(review, candidate, content ?? "", change);
    if (decision !== "reject") {
      if (!target_memory_id) throw badRequest("Choose the existing memory first.");
      const target = memories.requireChangeable(change.accountId, target_memory_id);
      const state = store.stateOf(target);
      const { words, saidAt } = candidate.proposed;
      const merged = [state.words.body, content ?? words.body].map(memoryBodyText).join("\n");
      const evidence = { ...candidate.evidence, relation: "merge" };
      const next =
        decision === "merge"
          ? reword(
              state,
              wordFor(change.accountId, target, candidate, { content: merged }),
              listEvidence({ ...candidate, evidence }, content),
              Math.max(state.saidAt, saidAt),
            )
          : ({ status: "active", expiresAt: null } as const);
      store.revise(target, next, change);
    }
    if (!candidate.isCorrection) store.discard(candidate.memoryId);
    return target_memory_id?.toLowerCase();
  }

  /** What waits for a project or team that was deleted could only be rejected. */
  function isThere(row: ReviewRow): boolean {
    const { proposed, memoryId } = candidateOf(row);
    return !proposed.deleted && (row.state !== "pending" || store.find(memoryId) !== undefined);
  }
  /** The newest first, and fewer where they are very long. */
  const list = (accountId: string, state: MemoryReviewState) =>
    takeWithinLength(
      inState.iterate(accountId, state, LISTED),
      ({ candidate }) => candidate.length,
      MOST_LISTED_BYTES,
    )
      .filter(isThere)
      .map(toReview);
  /** One by one: nobody has to decide, so there can be thousands. */
  function* exportOf(accountId: string) {
    for (const state of MEMORY_REVIEW_STATES)
      for (const id of idsInState.all(accountId, state)) {
        const row = one.get(accountId, id);
        if (row && isThere(row)) yield toReview(row);
      }
  }
  use(createAccountExport).add((accountId) => ({ memory_reviews: exportOf(accountId) }));

  return {
    list,
    /** How many older ones the list leaves out. */
    countUnlisted: (accountId: string, state: MemoryReviewState): number =>
      Math.max(0, (countInState.get(accountId, state) ?? 0) - LISTED),
    get: (accountId: string, id: string): MemoryReview => toReview(requireReview(accountId, id)),

    /**
     * What a model must know of a memory that newer statements contradict, until the user has decided; else empty. One memory
     * can hold two things, of which each has changed since. What was said in the chats that are held back is not repeated, nor
     * what is never to be remembered.
     */
    describeDispute(
      accountId: string,
      memoryId: string,
      heldBack: ReadonlySet<string>,
      timeZone = "UTC",
    ): string {
      const memory = store.find(memoryId);
      const known = memory && store.stateOf(memory);
      // Of a merged text, the older part may be what has changed.
      const isMerged = known?.words.sources.some(({ relation }) => relation === "merge");
      const heldAgainSince = known && !isMerged ? known.saidAt : 0;
      const isNever = policies.createNeverTest(accountId);
      const newer = takeWithinLength(
        waitingFor.iterate(memoryId),
        ({ account_id, candidate }) => (account_id === accountId ? candidate.length : 0),
        MOST_COMPARED_BYTES,
      )
        .filter((row) => row.account_id === accountId)
        .map((row) => ({ row, candidate: candidateOf(row) }))
        .filter(({ candidate }) => candidate.proposed.saidAt >= heldAgainSince)
        .sort((a, b) => b.candidate.proposed.saidAt - a.candidate.proposed.saidAt)
        .slice(0, NAMED_DISPUTES)
        .filter(({ row, candidate }) => !standsBeside(row, candidate))
        .map(({ row: { reason }, candidate: { proposed, evidence } }) => {
          const { saidAt, sensitive, words } = proposed;
          const wording = memoryBodyText(words.body);
          const isUntold =
            sensitive || heldBack.has(evidence.source_id ?? "") || isNever(wording, words.topics);
          const text = isUntold ? "something else" : `"${wording}"`;
          // A letter that was to be improved may be the user's or a friend's.
          const whose = reason === MAY_BE_QUOTED ? ", perhaps as somebody else's words" : "";
          return `on ${describeDays(saidAt, saidAt, timeZone)} the user wrote ${text}${whose}`;
        });
      return newer.length > 0
        ? `\n(May be outdated: ${newer.join(", ")}, and has not decided yet what holds.)`
        : "";
    },

    settleOlder,

    /** What waits for the account's decision to become one of these memories. */
    findWaitingFor: (accountId: string, memoryIds: readonly string[]): Pick<MemoryReview, "id"> | undefined =>
      memoryIds.flatMap((id) => waitingFor.all(id)).find((row) => row.account_id === accountId),

    queue(accountId: string, reason: string, candidate: Candidate): void {
      const id = randomUUID();
      const sealed = encryption.encryptJson(accountId, candidate);
      insert.run(id, accountId, reason, now(), sealed, candidate.memoryId, candidate.proposed.saidAt);
      addSource(id, candidate.evidence);
    },

    /** The same statement came up in another conversation. Said again last, it is the newest of those that wait. */
    addEvidence(accountId: string, id: string, evidence: MemoryEvidence, saidAt = 0): void {
      const row = requireReview(accountId, id);
      const { saidAgain = [], ...candidate } = candidateOf(row);
      if (row.state !== "pending" || saidAgain.length >= KEPT_EVIDENCE - 1) return;
      const { proposed } = candidate;
      // "In three weeks" counts from the day on which it was said.
      const isSameWording = standsIn(
        memoryBodyText(evidence.evidence_json),
        memoryBodyText(proposed.words.body),
      );
      const latest = isSameWording ? Math.max(proposed.saidAt, saidAt) : proposed.saidAt;
      const next = {
        ...candidate,
        proposed: { ...proposed, saidAt: latest },
        saidAgain: [...saidAgain, evidence],
      };
      put.run(encryption.encryptJson(accountId, next), id);
      date.run(latest, id);
      addSource(id, evidence);
    },

    /** Those that wait and were said in the conversation. */
    listSaidIn: (accountId: string, conversationId: string): MemoryReview[] =>
      saidIn
        .all(conversationId, accountId)
        .filter((row) => row.state === "pending" && isThere(row))
        .map(toReview),

    decide(accountId: string, id: string, given: Decision): void {
      const row = requireReview(accountId, id);
      if (row.state !== "pending") throw refuse(409, "decided", "This candidate has been decided already.");
      const isMoved = given.scope_type && given.scope_type !== "team" && toReview(row).scopeType === "team";
      if (isMoved && given.decision !== "reject") throw givenToTeam();
      db.transaction(() => {
        const change = { accountId, action: given.decision, rationale: given.rationale };
        const memoryId = applyDecision(row, given, change);
        const state = given.decision === "reject" ? "rejected" : "approved";
        settle.run(state, given.decision, now(), memoryId ?? null, id);
        // A rejected statement from a chat goes with that, and until then is not proposed again. No page could delete another one.
        if (state === "rejected" && candidateOf(row).evidence.source_type !== "conversation")
          eraseCandidate(row);
      })();
    },
  };
}
