/** Finds what memory holds already about a statement, by its words, its meaning and its topic. */

import { splitWords } from "#node/recall/splitWords.ts";
import type { ServiceContext } from "../../../context.ts";
import { createProjects } from "../../projects.ts";
import { createRecall } from "../../recall/recall.ts";
import { createMemoryScopes, type Scope } from "../scopes.ts";
import { createMemorySearch } from "../search.ts";
import { createMemoryStore, type MemoryRow, prefixTerm, textOfMemory } from "../store.ts";
import { saysNoMore } from "./ownWords.ts";
import { addsWord, compareStatements, mayBeSame, replacesWord, subjectOf } from "./statements.ts";

export interface KnownMemory {
  readonly row: MemoryRow;
  readonly text: string;
  readonly saidAt: number;
}

const QUERY_WORDS = 60;
/** How many are found by words and meaning, and how many by the topic alone: it is known in every language. */
const [MOST_ALIKE, MOST_OF_TOPIC] = [8, 4];
/** What is sensitive is shown to a model only beside a statement that is surely about it. */
const SURELY_ALIKE = 0.45;

export function createKnownMemories({ use }: ServiceContext) {
  const [recall, search, store] = [use(createRecall), use(createMemorySearch), use(createMemoryStore)];
  const [scopes, projects] = [use(createMemoryScopes), use(createProjects)];

  function describe(row: MemoryRow): KnownMemory {
    const state = store.stateOf(row);
    return { row, text: textOfMemory(state), saidAt: state.saidAt };
  }

  /** Not another project's memory, nor one about another person by name. */
  const mayConcern = (within: readonly Scope[], { row, text }: KnownMemory, statement: string): boolean =>
    within.some(({ id }) => id === row.scope_id) && mayBeSame(subjectOf(text), subjectOf(statement));

  /** Memories of any status that share words with the text, the best first. */
  const findByWords = (within: readonly Scope[], text: string): MemoryRow[] =>
    search.findAnyByTerms(
      within,
      [...new Set(splitWords(text))].slice(0, QUERY_WORDS).map(prefixTerm),
      QUERY_WORDS,
    );

  return {
    mayConcern,

    describe: (ids: readonly string[]): KnownMemory[] =>
      ids.flatMap((id) => store.find(id) ?? []).map(describe),

    /**
     * The memory that a chat can add to or correct: the user's own, and that of the chat's project. What is delicate changes
     * nothing that others read too: a copy there would keep one's own as it was.
     */
    listScopes(accountId: string, projectId: string | null, isSensitive = false): Scope[] {
      const project = projects.find(accountId, projectId ?? "");
      return scopes
        .listReadable(accountId)
        .filter((one) => one.writable && (one.type === "individual" || one.id === project?.memory_scope_id))
        .filter((one) => !isSensitive || !scopes.isShared(one));
    },

    /** The few memories in force that may speak of the same matter. */
    async findRelated(
      accountId: string,
      within: readonly Scope[],
      text: string,
      topic: string | null | undefined,
    ): Promise<KnownMemory[]> {
      const found = await recall.search({ accountId, query: text, kinds: ["memory"], limit: 3 * MOST_ALIKE });
      const scores = new Map(found.map(({ id, score }) => [id, score]));
      const alike = search
        .findByIds(within, [...scores.keys()])
        .filter((row) => !store.stateOf(row).sensitive || (scores.get(row.id) ?? 0) >= SURELY_ALIKE)
        .slice(0, MOST_ALIKE);
      const ofTopic = topic ? search.findByTopic(within, topic, MOST_OF_TOPIC) : [];
      const rows = new Map([...alike, ...ofTopic].map((row) => [row.id, row]));
      return [...rows.values()].map(describe).filter((memory) => mayConcern(within, memory, text));
    },

    /**
     * The memory, whatever became of it, that says the same as the statement, or else a rival in force. What is unwanted is the
     * same in other words too, but whoever has called "in the morning" wrong can say "in the evening" since.
     */
    findEqual(
      within: readonly Scope[],
      text: string,
      at: number,
    ): { memory: KnownMemory; relation: "same" | "rival" } | undefined {
      const compared = findByWords(within, text)
        .filter(({ status }) => status !== "pending_review")
        .map(describe)
        .flatMap((memory) => {
          const { status, updated_at } = memory.row;
          const relation = compareStatements(text, memory.text, status !== "active");
          const isAnother =
            relation === "same" &&
            ((status === "active" && addsWord(text, memory.text)) ||
              (at > updated_at && replacesWord(text, memory.text)));
          return relation && !isAnother ? [{ memory, relation }] : [];
        });
      const inForce = compared.filter(({ memory }) => memory.row.status === "active");
      const isSame = ({ relation }: (typeof compared)[number]) => relation === "same";
      return inForce.find(isSame) ?? compared.find(isSame) ?? inForce[0];
    },

    /** The memory in force that says all of the text already. */
    findRepeated: (within: readonly Scope[], text: string): MemoryRow | undefined =>
      search.findByIds(
        within,
        findByWords(within, text)
          .filter((row) => {
            const known = describe(row).text;
            return compareStatements(text, known) === "same" && saysNoMore(text, known);
          })
          .map(({ id }) => id),
      )[0],

    /** The ids of what waits for a decision and says the same, however much has come to wait since. */
    findWaiting: (within: readonly Scope[], text: string): string[] =>
      findByWords(within, text)
        .filter(({ status }) => status === "pending_review")
        .filter((row) => {
          const waiting = describe(row).text;
          return compareStatements(text, waiting) === "same" && !addsWord(text, waiting);
        })
        .map(({ id }) => id),
  };
}
