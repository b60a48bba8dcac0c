/**
 * Remembers what searches have found in an account's texts: a conversation's beginning comes again with every turn. A text
 * is known by its fingerprint, so that none is held here.
 */
import { createHash } from "node:crypto";

/** Of all accounts together. Each takes four bytes, so this is some 16 MB. */
const MOST_NUMBERS = 4_000_000;
/** What a text and a search weigh by themselves. */
const [TEXT_WEIGHT, SEARCH_WEIGHT] = [60, 40];

/** What was found in texts, by their fingerprints and the searches' names. */
export type KnownFinds = ReadonlyMap<string, ReadonlyMap<string, Uint32Array>>;

/** What one account's searches have found, by the search's name and the text. */
export interface Finds {
  find(search: string, text: string): Uint32Array | undefined;
  add(search: string, text: string, found: Uint32Array): void;
}

export const nameText = (accountId: string, text: string): string =>
  createHash("sha256").update(`${accountId}\n`).update(text).digest("base64");

/** For one turn. It goes on from what is known, and `onAdd` takes what is new. */
export function createFinds(
  accountId: string,
  known: Pick<KnownFinds, "get">,
  onAdd: (name: string, search: string, found: Uint32Array, text: string) => void,
): Finds {
  const texts = new Map<string, { readonly name: string; readonly finds: Map<string, Uint32Array> }>();
  function look(text: string) {
    const seen = texts.get(text);
    if (seen) return seen;
    const name = nameText(accountId, text);
    const entry = { name, finds: new Map(known.get(name)) };
    texts.set(text, entry);
    return entry;
  }
  return {
    find: (search, text) => look(text).finds.get(search),
    add(search, text, found) {
      const { name, finds } = look(text);
      finds.set(search, found);
      onAdd(name, search, found, text);
    },
  };
}

export function createFindsMemory(most = MOST_NUMBERS) {
  /** The ones that were used last stand at the end. */
  const texts = new Map<string, { readonly finds: Map<string, Uint32Array>; weight: number }>();
  let weight = 0;

  /** What is known of a text, which counts as used. */
  function get(name: string): ReadonlyMap<string, Uint32Array> | undefined {
    const known = texts.get(name);
    if (known && texts.delete(name)) texts.set(name, known);
    return known?.finds;
  }

  function keep(name: string, added: ReadonlyMap<string, Uint32Array>): void {
    const known = texts.get(name) ?? { finds: new Map(), weight: 0 };
    if (texts.delete(name)) weight -= known.weight;
    for (const [search, found] of added) known.finds.set(search, found);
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
    get,
    keep,
    /** Strangers share no account, so nothing of theirs is remembered for the next turn. */
    open: (accountId: string): Finds =>
      createFinds(accountId, { get }, (name, search, found) => {
        if (accountId) keep(name, new Map([[search, found]]));
      }),
  };
}
