/** Keeps a corrected, withdrawn, expired, moved or deleted fact from coming back through an earlier conversation that states it. */
import { hash } from "node:crypto";
import type { FactTrace, RetiredFact } from "#common/memory.ts";
import { tellsAllergy } from "#node/recall/factKinds.ts";
import {
  detectStatement,
  hasOtherFigures,
  isTraceOf,
  type QuotedTurn,
  quoteInForce,
  readTurn,
  type SaidTurn,
  toTraces,
  traceFact,
} from "#node/recall/retiredFacts.ts";
import { indexTermsOf, tellingTermsOf } from "#node/recall/words.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { createLocalConversations } from "../conversations/localConversations.ts";
import { createSensitiveChats } from "../recall/sensitiveChats.ts";
import { createTeamMemory, NOTED } from "../teams/teamMemory.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import {
  createMemoryStore,
  type DatedState,
  listConversations,
  listWordings,
  type MemoryRow,
  revisedTerm,
  textOfMemory,
} from "./store.ts";
import { createTopicPolicies } from "./topicPolicies.ts";

export interface QuotedConversation {
  readonly id: string;
  readonly title: string;
  readonly begunAt: number | null;
  readonly projectId: string | null;
  readonly turns: readonly QuotedTurn[];
}

interface Test {
  readonly id: string;
  readonly isStatedIn: ReturnType<typeof detectStatement>;
}

export interface Retired {
  readonly all: readonly Scope[];
  /** The scopes that the turn may draw on. */
  readonly readable: readonly Scope[];
  /** Where a memory has an earlier wording. Each word is looked up once for every scope. */
  readonly changed: readonly Scope[];
  readonly few: readonly Test[] | undefined;
  readonly listTests: (rows: readonly MemoryRow[]) => readonly Test[];
}

const MAX_CANDIDATES = 50;
/**
 * How much of memories' histories one question reads: far more than people write, and no more than others can wait for. To
 * compare a text takes longer than to read it.
 */
const MOST_COMPARED_BYTES = 8 * 1_024 * 1_024;
const BYTES_FOR_CHARACTER = 16;
/** Of a question, where its candidates are looked for. */
const QUESTION_LENGTH = 2_000;
const UNTITLED = "Untitled";

export function createRetiredWordings({ use }: ServiceContext) {
  const [store, search, scopes] = [use(createMemoryStore), use(createMemorySearch), use(createMemoryScopes)];
  const [localConversations, sensitiveChats] = [use(createLocalConversations), use(createSensitiveChats)];
  const [topicPolicies, teamMemory] = [use(createTopicPolicies), use(createTeamMemory)];

  /**
   * Whether one of a team's present notes says all that a removed one has said. A note is changed by removing it and adding it
   * anew: what both say still holds, and keeps no chat out. With another number, it is another fact.
   */
  function createNotedTest() {
    const known = new Map<string, readonly { content: string; words: ReadonlySet<string> }[]>();
    return ({ scope_id }: MemoryRow, trace: FactTrace): boolean => {
      const key = store.traceKeyOf(scope_id);
      // Hashed as traces are.
      const notes =
        known.get(scope_id) ??
        teamMemory.list(scope_id).map(({ content }) => ({
          content,
          words: readTurn({ question: content, answer: "" }).wordsUnder(key).question,
        }));
      known.set(scope_id, notes);
      return notes.some(
        ({ content, words }) =>
          trace.terms.every((term) => words.has(term)) && !hasOtherFigures(trace, content, key),
      );
    };
  }

  /** When the wording no longer stood there, or its memory no longer held. */
  function endOf(wording: string, states: readonly DatedState[], texts: readonly string[]): number | null {
    const last = states.findLastIndex(({ status }, at) => status === "active" && texts[at] === wording);
    const next = states[last + 1];
    return next?.expiresAt ?? next?.since ?? states[last]?.expiresAt ?? null;
  }

  /** Without the wordings that a memory had where the account may not read. */
  function listRetired(
    row: MemoryRow,
    isInForce: boolean,
    all: readonly Scope[],
    isNoted: ReturnType<typeof createNotedTest>,
  ): RetiredFact[] {
    const state = store.stateOf(row);
    const shared = scopes.isShared(state.scope) && ({ is_shared: true } as const);
    // Whoever writes "Regatta" into a team's memory and removes it must not keep out all that colleagues have said of it.
    const isSubjectAlone = ({ terms }: FactTrace) => shared && terms.length < 2;
    if (state.remains) {
      const { traces, saidIn } = state.remains;
      const fact = { ...shared, wording: "", present: "", said_in: [...saidIn], until: row.updated_at };
      const key = store.traceKeyOf(row.scope_id);
      const isNote = state.authority === NOTED;
      return traces.flatMap(({ scopeId = row.scope_id, ...trace }) => {
        if (isSubjectAlone(trace) || (isNote && isNoted(row, trace))) return [];
        // Colleagues' chats tell much else of the same client: only a turn with all words of a removed note states it.
        const erased = { terms: trace.terms, names: isNote ? [] : trace.names, key };
        return all.some(({ id }) => id === scopeId) ? { ...fact, erased } : [];
      });
    }
    const states = store.listStates(row);
    const present = isInForce ? textOfMemory(state) : "";
    // What holds in another scope may be as true as ever, but is not for this one.
    const isElsewhere = !isInForce && row.status === "active" && state.expiresAt === null;
    const known = states.filter(({ scope }) => all.some(({ id }) => id === scope.id));
    const texts = states.map(textOfMemory);
    return listWordings(known)
      .filter((wording) => wording !== present)
      .filter((wording) => present !== "" || !isSubjectAlone(traceFact(wording)))
      .map((wording) => ({
        ...shared,
        wording,
        present,
        said_in: listConversations(states.filter((_, at) => texts[at] === wording)),
        until: isElsewhere ? null : endOf(wording, states, texts),
      }));
  }

  /**
   * The project that alone has ever had the memory, where the question draws on others. "We use MySQL" is said of many:
   * that it holds in one of them, or no longer does, says nothing against another one's chats.
   */
  function findOnlyProject(row: MemoryRow, readable: readonly Scope[]): string | null {
    if (row.scope_type !== "project" || readable.some(({ id }) => id === row.scope_id)) return null;
    const wasElsewhere =
      store.listStates(row).some((state) => state.scope.id !== row.scope_id) ||
      // Once it is deleted, all its states name the last scope.
      store.revisionsOf(row).some(({ action }) => action === "reparent");
    return wasElsewhere ? null : store.stateOf(row).scope.projectId;
  }

  /** Makes each memory's tests once for a question, however many conversations are quoted. */
  function createTests(all: readonly Scope[], readable: readonly Scope[]): Retired["listTests"] {
    const known = new Map<string, readonly Test[]>();
    const isNoted = createNotedTest();
    let room = MOST_COMPARED_BYTES;
    /** What is too long leaves the room to the others. */
    function takeRoom(bytes: number): boolean {
      if (bytes > room) return false;
      room -= bytes;
      return true;
    }
    function listOf(row: MemoryRow, isInForce: boolean): Test[] {
      if (row.status === "pending_review" || !takeRoom(store.sumHistory(row))) return [];
      const onlyIn = findOnlyProject(row, readable);
      const isHere = readable.some(({ id }) => id === row.scope_id);
      return listRetired(row, isInForce && (isHere || onlyIn !== null), all, isNoted).flatMap((fact) =>
        takeRoom(BYTES_FOR_CHARACTER * (fact.wording.length + fact.present.length))
          ? { id: row.id, isStatedIn: detectStatement({ ...fact, ...(onlyIn && { only_in: onlyIn }) }) }
          : [],
      );
    }
    return (rows) => {
      const isNew = ({ id }: MemoryRow) => !known.has(id);
      const ids = rows.filter(isNew).map(({ id }) => id);
      const inForce = new Set(search.findByIds(all, ids).map(({ id }) => id));
      for (const row of rows.filter(isNew)) known.set(row.id, listOf(row, inForce.has(row.id)));
      return rows.flatMap(({ id }) => known.get(id) ?? []);
    };
  }

  /** A test for turns, for the memories that the text's words or the ids lead to. */
  function createDetector(
    retired: Retired,
    text: string,
    usedMemoryIds: readonly string[],
  ): (turn: SaidTurn & { readonly memoryIds?: readonly string[] }) => boolean {
    const { all, changed, few, listTests } = retired;
    const found = [
      ...(few ? [] : search.findAnyByTerms(changed, indexTermsOf(text).map(revisedTerm), MAX_CANDIDATES)),
      ...(usedMemoryIds.length > 0 ? search.findAnyByIds(all, usedMemoryIds) : []),
    ];
    const rows = new Map(found.map((row) => [row.id, row]));
    const tests = [...(few ?? []), ...(rows.size > 0 ? listTests([...rows.values()]) : [])];
    return ({ memoryIds = [], ...turn }) => {
      if (tests.length === 0) return false;
      const read = readTurn(turn);
      return tests.some(({ id, isStatedIn }) => isStatedIn(read, memoryIds.includes(id)));
    };
  }

  return {
    /** What a question's quotations are compared with. Where few memories were ever changed, they need not be searched. */
    open(accountId: string, readable: readonly Scope[]): Retired {
      const all = scopes.listReadable(accountId);
      const rows = search.findChanged(all, MAX_CANDIDATES + 1);
      const isFew = rows.length <= MAX_CANDIDATES;
      const listTests = createTests(all, readable);
      return {
        all,
        readable,
        changed: isFew ? [] : all.filter((scope) => search.findChanged([scope], 1).length > 0),
        few: isFew ? listTests(rows) : undefined,
        listTests,
      };
    },

    /** The passages of a conversation that are to be quoted, and its title, without the turns that state such a fact. */
    leaveOut(
      retired: Retired,
      { id, title, begunAt, projectId, turns }: QuotedConversation,
      places: ReadonlySet<number>,
    ): { title: string; passages: string[] } {
      const quoted = new Set<QuotedTurn>();
      const texts = [title];
      let at = 0;
      for (const turn of turns)
        for (const passage of turn.passages)
          if (places.has(at++)) {
            if (!quoted.has(turn)) texts.push(turn.question.slice(0, QUESTION_LENGTH));
            quoted.add(turn);
            texts.push(passage);
          }
      const usedIds = turns.flatMap(({ memoryIds }) => memoryIds);
      const isRetired = createDetector(retired, texts.join("\n"), [...new Set(usedIds)]);
      const origin = { conversationId: id, begunAt, projectId };
      const states = ({ question, answer, memoryIds = [] }: QuotedTurn) =>
        isRetired({ question, answer, memoryIds, ...origin });
      const passages = quoteInForce(turns, (turn) => quoted.has(turn) && states(turn));
      const isTitleRetired = isRetired({ question: title, answer: "", ...origin });
      return { title: isTitleRetired ? UNTITLED : title, passages };
    },

    /** Whether the user has deleted a memory that said the same. */
    isDeleted(accountId: string, statement: string): boolean {
      const terms = [...tellingTermsOf(statement).keys()].map(revisedTerm);
      const isAllergy = tellsAllergy(statement);
      return search
        .findAnyByTerms(scopes.listReadable(accountId), terms, MAX_CANDIDATES)
        .filter((row) => !(isAllergy && scopes.isShared(store.stateOf(row).scope)))
        .some((row) =>
          store
            .stateOf(row)
            .remains?.traces.some((trace) => isTraceOf(trace, statement, store.traceKeyOf(row.scope_id))),
        );
    },

    /**
     * Whether a statement says what a memory says no more: it was corrected, withdrawn or deleted, or has expired. One that
     * says more besides counts too, as its user is only asked. One with other numbers is news.
     */
    isPast(accountId: string, statement: string): boolean {
      const all = scopes.listReadable(accountId);
      const terms = [...tellingTermsOf(statement).keys()].map(revisedTerm);
      const said = readTurn({ question: statement, answer: "" });
      const listTests = createTests(all, all);
      return search.findAnyByTerms(all, terms, MAX_CANDIDATES).some((row) => {
        if (!listTests([row]).some(({ isStatedIn }) => isStatedIn(said))) return false;
        const key = store.traceKeyOf(row.scope_id);
        const traces =
          store.stateOf(row).remains?.traces ??
          listWordings(store.listStates(row)).map((wording) => traceFact(wording, "", key));
        return traces.some((trace) => !hasOtherFigures(trace, statement, key));
      });
    },

    /**
     * For the account's computers, which quote its conversations too and ask before each answer: what those must not repeat,
     * the latest changes first, and which go along only with a question that is clearly about them.
     */
    async list(accountId: string, known?: string) {
      const [all, key] = [scopes.listReadable(accountId), store.traceKeyOf(accountId)];
      const heldBack = localConversations.listTexts(accountId);
      const revised = search
        .listRevised(all)
        .map((memory) => ({ ...memory, isHeldBack: heldBack.has(memory.id) }));
      const never = topicPolicies.listNever(accountId).map(({ topic }) => topic);
      const notes = all.flatMap(({ type, id }) => (type === "team" ? teamMemory.list(id) : []));
      const noteIds = notes.map(({ id }) => id);
      const present = [revised, sensitiveChats.describe(accountId), never, noteIds];
      const revision = hash("sha256", JSON.stringify(present));
      if (revision === known) return { facts: [], sensitive_chats: [], revision };
      const facts: RetiredFact[] = never.map((topic) => ({
        ...{ wording: "", present: "", said_in: [], until: null },
        topic,
      }));
      const isNoted = createNotedTest();
      const yieldIfDue = createYielder();
      for (const { id, isInForce, isHeldBack } of revised) {
        for (const row of search.findAnyByIds(all, [id])) {
          const onlyIn = findOnlyProject(row, []);
          for (const fact of listRetired(row, isInForce === 1, all, isNoted)) {
            // Another project's deadline can be on the same day.
            const told = row.scope_type === "project" ? toTraces(fact, key) : fact;
            facts.push({
              ...told,
              ...(onlyIn && { only_in: onlyIn }),
              ...(isHeldBack && { is_held_back: true }),
            });
          }
        }
        await yieldIfDue();
      }
      return { facts, sensitive_chats: await sensitiveChats.list(accountId), revision };
    },
  };
}
