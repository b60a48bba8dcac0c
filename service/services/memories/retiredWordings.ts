/**
 * Keeps a withdrawn, expired, corrected or moved fact from coming back through an earlier conversation that repeats it.
 * A repetition is told by its words, so one in other words altogether is not seen.
 */
import { indexTermsOf, tellingTermsOf } from "#node/recall/words.ts";
import type { ServiceContext } from "../../context.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { createMemoryStore, type MemoryRow, revisedTerm, textOf } from "./store.ts";

interface RetiredWording {
  readonly memoryId: string;
  /** Its telling words, with how much each tells. */
  readonly terms: ReadonlyMap<string, number>;
  /** Those that the memory's wording in force does not have. */
  readonly dropped: readonly string[];
}

interface Quotation {
  readonly accountId: string;
  /** The scopes that the turn may draw on. */
  readonly readable: readonly Scope[];
  readonly text: string;
  /** The memories that the quoted conversation's answers were given. */
  readonly usedMemoryIds: readonly string[];
}

const MAX_CANDIDATES = 50;

const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);

export function createRetiredWordings({ use }: ServiceContext) {
  const [store, search, scopes] = [use(createMemoryStore), use(createMemorySearch), use(createMemoryScopes)];

  function listRetired(row: MemoryRow, isInForce: boolean): RetiredWording[] {
    const current = new Set(isInForce ? indexTermsOf(textOf(store.stateOf(row))) : []);
    return [...new Set(store.listStates(row).map(textOf))].map((text) => {
      const terms = tellingTermsOf(text);
      return { memoryId: row.id, terms, dropped: [...terms.keys()].filter((term) => !current.has(term)) };
    });
  }

  return {
    /** A test for the pieces of the quotation's text: true for one that repeats a wording no longer in force. */
    createDetector({ accountId, readable, text, usedMemoryIds }: Quotation): (piece: string) => boolean {
      const all = scopes.listReadable(accountId);
      const rows = [
        ...search.findAnyByTerms(all, indexTermsOf(text).map(revisedTerm), MAX_CANDIDATES),
        ...search.findAnyByIds(all, usedMemoryIds),
      ];
      const ids = rows.map(({ id }) => id);
      const inForce = new Set(search.findByIds(readable, ids).map(({ id }) => id));
      const retired = rows.flatMap((row) => listRetired(row, inForce.has(row.id)));

      return (piece) => {
        const words = new Set(indexTermsOf(piece));
        // Where the model was given the memory, one word is enough: the whole answer may be a name.
        return retired.some(
          ({ memoryId, terms, dropped }) =>
            dropped.some((term) => words.has(term)) &&
            (usedMemoryIds.includes(memoryId) ||
              sum([...terms].map(([term, telling]) => (words.has(term) ? telling : 0))) >
                sum(terms.values()) / 2),
        );
      };
    },
  };
}
