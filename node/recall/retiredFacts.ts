/**
 * Tells where a text repeats a fact that no longer holds: one that its user has corrected or withdrawn, or that has
 * expired. A repetition is told by its words, so one in other words altogether is not seen.
 */
import { indexTermsOf, tellingTermsOf } from "./words.ts";

export interface RetiredFact {
  readonly wording: string;
  /** What holds now; empty when nothing took its place. */
  readonly present: string;
}

const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);

/** `isKnownUse`: the text's author was given the fact, and then one word is enough, as the whole answer may be a name. */
export type Repetition = (words: ReadonlySet<string>, isKnownUse?: boolean) => boolean;

/** To be asked with `wordsIn` the text. */
export function detectRepetition({ wording, present }: RetiredFact): Repetition {
  const current = new Set(indexTermsOf(present));
  const terms = tellingTermsOf(wording);
  const dropped = [...terms.keys()].filter((term) => !current.has(term));
  const half = sum(terms.values()) / 2;
  return (words, isKnownUse = false) =>
    dropped.some((term) => words.has(term)) &&
    (isKnownUse || sum([...terms].map(([term, telling]) => (words.has(term) ? telling : 0))) > half);
}

export const wordsIn = (text: string): ReadonlySet<string> => new Set(indexTermsOf(text));
