/** Compares two statements by their words. What only a reader can tell is left to a model. */
import { tellingTermsOf } from "#node/recall/words.ts";
import { splitWords } from "../../search/words.ts";
import { isNegation } from "./ownWords.ts";

/** So much a name or a rare word tells, at least. */
const NAME = 0.7;
/** Beyond this share of telling words, two texts say the same. */
const SAME = 0.6;

/** Without what an apostrophe cuts off: "I'm" and "I am" say the same. */
const wordsOf = (text: string): string[] => splitWords(text).filter((word) => !/^[a-z]$/.test(word));

/** The words after a sentence's first one that are written like names, as the list of telling words has them. */
const namesIn = (text: string): Set<string> =>
  new Set(
    [...text.matchAll(/(?<![.!?:]\s*|^\s*)\b\p{Lu}[\p{L}\p{M}]+/gu)].flatMap(([name]) => splitWords(name)),
  );

/** The words of one that the other lacks and that make it another statement: a name, a number, a "not". */
function listDecisive(text: string, other: string): string[] {
  const [others, names, telling] = [new Set(wordsOf(other)), namesIn(text), tellingTermsOf(text)];
  const tells = (word: string) =>
    Math.max(0, ...[...tellingTermsOf(word).keys()].map((term) => telling.get(term) ?? 0));
  return wordsOf(text).filter(
    (word) =>
      !others.has(word) &&
      (/\p{N}/u.test(word) || names.has(word) || isNegation(word) || tells(word) >= NAME),
  );
}

/** "same", or "rival" where one word stands in the other's place: "I live in Bergen" and "I live in Oslo". */
export function compareStatements(one: string, other: string): "same" | "rival" | undefined {
  const [own, given] = [new Set(wordsOf(one)), new Set(wordsOf(other))];
  const isReplaced = own.size === given.size && [...own].filter((word) => !given.has(word)).length === 1;
  if (listDecisive(one, other).length === 0 && listDecisive(other, one).length === 0) {
    const [terms, others] = [tellingTermsOf(one), tellingTermsOf(other)];
    const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);
    const shared = sum([...terms].map(([term, telling]) => (others.has(term) ? telling : 0)));
    const all = Math.max(sum(terms.values()), sum(others.values()));
    if (all === 0 ? wordsOf(one).join(" ") === wordsOf(other).join(" ") : shared / all >= SAME) return "same";
  }
  return isReplaced && own.size > 1 ? "rival" : undefined;
}

/** Whom a statement is about, where it begins with a name: "Kim lives in Porto". */
function subjectOf(text: string): string | undefined {
  const [first = ""] = splitWords(text);
  return [...tellingTermsOf(first).values()].some((telling) => telling === 1) ? first : undefined;
}

/** False where the two are about different people or things by name. */
export function maySpeakOfSame(one: string, other: string): boolean {
  const [own, given] = [subjectOf(one), subjectOf(other)];
  return own === undefined || given === undefined || own === given;
}
