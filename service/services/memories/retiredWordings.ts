/**
 * Keeps a withdrawn, expired, corrected or moved fact from coming back through an earlier conversation that repeats it.
 * A repetition is told by its words, so one in other words altogether is not seen.
 */
import type { ServiceContext } from "../../context.ts";
import { countShared, keywordsOf } from "../search/words.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { createMemoryStore, type MemoryRow, revisedTerm, textOf } from "./store.ts";

interface RetiredWording {
  readonly memoryId: string;
  readonly keywords: readonly string[];
  /** The keywords that the memory's wording in force does not have. */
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

export function createRetiredWordings({ use }: ServiceContext) {
  const [store, search, scopes] = [use(createMemoryStore), use(createMemorySearch), use(createMemoryScopes)];

  function listRetired(row: MemoryRow, isInForce: boolean): RetiredWording[] {
    const current = new Set(isInForce ? keywordsOf(textOf(store.stateOf(row))) : []);
    return [...new Set(store.listStates(row).map(textOf))].map((text) => {
      const keywords = keywordsOf(text);
      return { memoryId: row.id, keywords, dropped: keywords.filter((word) => !current.has(word)) };
    });
  }

  return {
    /** A test for the pieces of the quotation's text: true for one that repeats a wording no longer in force. */
    createDetector({ accountId, readable, text, usedMemoryIds }: Quotation): (piece: string) => boolean {
      const all = scopes.listReadable(accountId);
      const rows = [
        ...search.findAnyByTerms(all, keywordsOf(text).map(revisedTerm), MAX_CANDIDATES),
        ...search.findAnyByIds(all, usedMemoryIds),
      ];
      const ids = rows.map(({ id }) => id);
      const inForce = new Set(search.findByIds(readable, ids).map(({ id }) => id));
      const retired = rows.flatMap((row) => listRetired(row, inForce.has(row.id)));

      return (piece) => {
        const words = keywordsOf(piece);
        // Where the model was given the memory, one word is enough: the whole answer may be a name.
        return retired.some(
          ({ memoryId, keywords, dropped }) =>
            countShared(dropped, words) > 0 &&
            (usedMemoryIds.includes(memoryId) || countShared(keywords, words) > keywords.length / 2),
        );
      };
    },
  };
}
