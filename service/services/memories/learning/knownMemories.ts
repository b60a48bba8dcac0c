/** Finds what memory holds already about a statement. The only place that compares the two. */
import { tellingTermsOf } from "#node/recall/words.ts";
import type { ServiceContext } from "../../../context.ts";
import { createRecall } from "../../recall/recall.ts";
import { splitWords } from "../../search/words.ts";
import { createMemoryScopes, type Scope } from "../scopes.ts";
import { createMemorySearch } from "../search.ts";
import { createMemoryStore, type MemoryRow, prefixTerm, textOfMemory } from "../store.ts";

export interface KnownMemory {
  readonly row: MemoryRow;
  readonly text: string;
}

const QUERY_WORDS = 60;
const MAX_RELATED = 12;

const ALIKE = 0.7;
/** Beyond this share of telling words, two texts say the same. */
const SAME = 0.9;

/** "same", or "rival" where one telling word stands in the other's place: "I live in Bergen" and "I live in Oslo". */
export function compareStatements(one: string, other: string): "same" | "rival" | undefined {
  const [terms, others] = [tellingTermsOf(one), tellingTermsOf(other)];
  const sum = (given: ReadonlyMap<string, number>, wanted: (term: string) => boolean) =>
    [...given].reduce((total, [term, telling]) => total + (wanted(term) ? telling : 0), 0);
  const shared = sum(terms, (term) => others.has(term));
  const all = Math.max(
    sum(terms, () => true),
    sum(others, () => true),
  );
  if (all === 0) return splitWords(one).join(" ") === splitWords(other).join(" ") ? "same" : undefined;
  if (shared / all >= SAME) return "same";
  const words = (text: string) => new Set(splitWords(text));
  const [own, given] = [words(one), words(other)];
  const isReplaced = own.size === given.size && [...own].filter((word) => !given.has(word)).length === 1;
  return isReplaced && own.size > 2 ? "rival" : undefined;
}

/** A quick test by all words, for long lists. */
export function isAlike(one: string, other: string): boolean {
  const [own, given] = [new Set(splitWords(one)), new Set(splitWords(other))];
  const shared = [...own].filter((word) => given.has(word)).length;
  return shared >= ALIKE * Math.max(own.size, given.size, 1);
}

export function createKnownMemories({ use }: ServiceContext) {
  const [recall, search, store] = [use(createRecall), use(createMemorySearch), use(createMemoryStore)];
  const scopes = use(createMemoryScopes);

  const describe = (row: MemoryRow): KnownMemory => ({ row, text: textOfMemory(store.stateOf(row)) });

  return {
    /** The few memories in force that bear on the text. They go to the model along with it. */
    async findRelated(accountId: string, within: readonly Scope[], text: string): Promise<KnownMemory[]> {
      const found = await recall.choose({
        accountId,
        question: text,
        kinds: ["memory"],
        memories: MAX_RELATED,
      });
      return search
        .findByIds(
          within,
          found.map(({ id }) => id),
        )
        .map(describe);
    },

    /** The memory, whatever became of it, that says the same as the statement, or else a rival in force. */
    findEqual(
      accountId: string,
      text: string,
    ): { memory: KnownMemory; relation: "same" | "rival" } | undefined {
      const terms = [...new Set(splitWords(text))].slice(0, QUERY_WORDS).map(prefixTerm);
      const compared = search
        .findAnyByTerms(scopes.listReadable(accountId), terms, QUERY_WORDS)
        .map(describe)
        .flatMap((memory) => {
          const relation = compareStatements(text, memory.text);
          return relation ? [{ memory, relation }] : [];
        });
      return (
        compared.find(({ relation }) => relation === "same") ??
        compared.find(({ memory }) => memory.row.status === "active")
      );
    },
  };
}
