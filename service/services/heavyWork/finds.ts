/**
 * Remembers what searches have found in an account's texts: a conversation's beginning comes again with every turn. A text
 * is known by its fingerprint, so that none is held here.
 */
import { createHash } from "node:crypto";

/** Of all accounts together. Each takes four bytes, so this is some 16 MB. */
const MOST_NUMBERS = 4_000_000;
/** What a text and a search weigh by themselves. */
const [TEXT_WEIGHT, SEARCH_WEIGHT] = [60, 40];

interface KnownText {
  readonly finds: Map<string, Uint32Array>;
  weight: number;
}

/** What one account's searches have found, by the search's name and the text. */
export interface Finds {
  find(search: string, text: string): Uint32Array | undefined;
  add(search: string, text: string, found: Uint32Array): void;
}

export function createFindsMemory(most = MOST_NUMBERS) {
  /** The ones that were used last stand at the end. */
  const texts = new Map<string, KnownText>();
  let weight = 0;

  function keep(name: string, known: KnownText): void {
    if (texts.delete(name)) weight -= known.weight;
    known.weight = TEXT_WEIGHT;
    for (const { length } of known.finds.values()) known.weight += SEARCH_WEIGHT + length;
    texts.set(name, known);
    weight += known.weight;
    for (const [oldest, { weight: freed }] of texts) {
      if (weight <= most) return;
      texts.delete(oldest);
      weight -= freed;
    }
  }

  return {
    /** For one turn. Strangers share no account, so nothing of theirs is remembered for the next one. */
    open(accountId: string): Finds {
      const opened = new Map<string, { readonly name: string; readonly known: KnownText }>();
      function look(text: string) {
        const seen = opened.get(text);
        if (seen) return seen;
        const name = createHash("sha256").update(`${accountId}\n`).update(text).digest("base64");
        const known = texts.get(name) ?? { finds: new Map(), weight: 0 };
        if (texts.has(name)) keep(name, known);
        const entry = { name, known };
        opened.set(text, entry);
        return entry;
      }
      return {
        find: (search, text) => look(text).known.finds.get(search),
        add(search, text, found) {
          const { name, known } = look(text);
          known.finds.set(search, found);
          if (accountId) keep(name, known);
        },
      };
    },
  };
}
