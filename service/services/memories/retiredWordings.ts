/** Keeps a withdrawn, expired, corrected or moved fact from coming back through an earlier conversation that repeats it. */
import { detectRepetition, type RetiredFact, wordsIn } from "#node/recall/retiredFacts.ts";
import { indexTermsOf } from "#node/recall/words.ts";
import type { ServiceContext } from "../../context.ts";
import { createMemoryScopes, type Scope } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { createMemoryStore, type MemoryRow, revisedTerm, textOfMemory } from "./store.ts";

interface Quotation {
  readonly accountId: string;
  /** The scopes that the turn may draw on. */
  readonly readable: readonly Scope[];
  readonly text: string;
  /** The memories that the quoted conversation's answers were given. */
  readonly usedMemoryIds: readonly string[];
}

const MAX_CANDIDATES = 50;
const LISTED = 500;

export function createRetiredWordings({ use }: ServiceContext) {
  const [store, search, scopes] = [use(createMemoryStore), use(createMemorySearch), use(createMemoryScopes)];

  function listRetired(row: MemoryRow, isInForce: boolean): RetiredFact[] {
    const present = isInForce ? textOfMemory(store.stateOf(row)) : "";
    const wordings = new Set(store.listStates(row).map(textOfMemory));
    return [...wordings].filter((wording) => wording !== present).map((wording) => ({ wording, present }));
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
      const retired = rows.flatMap((row) => {
        const isKnownUse = usedMemoryIds.includes(row.id);
        return listRetired(row, inForce.has(row.id)).map((fact) => ({
          isRepeatedIn: detectRepetition(fact),
          isKnownUse,
        }));
      });

      return (piece) => {
        const words = wordsIn(piece);
        return retired.some(({ isRepeatedIn, isKnownUse }) => isRepeatedIn(words, isKnownUse));
      };
    },

    /** For the account's computers, which quote its conversations too. The latest changes come first. */
    list(accountId: string): RetiredFact[] {
      const readable = scopes.listForTurn(accountId, null);
      const rows = search.findRevised(readable, LISTED);
      const inForce = new Set(
        search
          .findByIds(
            readable,
            rows.map(({ id }) => id),
          )
          .map(({ id }) => id),
      );
      return rows.flatMap((row) => listRetired(row, inForce.has(row.id))).slice(0, LISTED);
    },
  };
}
