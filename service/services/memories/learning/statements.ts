/** Compares two statements by their words. What only a reader can tell is left to a model. */
import { listMatches } from "#common/listMatches.ts";
import { listChangingKinds, listFactKinds } from "#node/recall/factKinds.ts";
import { splitWords } from "#node/recall/splitWords.ts";
import { isEnglish, tellingTermsOf } from "#node/recall/words.ts";
import { isNegation, saysNoMore } from "./ownWords.ts";

/** So much a name or a rare word tells, at least. */
const NAME = 0.7;
/** Beyond this share of telling words, two texts say the same. */
const SAME = 0.6;

const SHORT_FORMS = [
  [/['’]m\b/g, " am"],
  [/['’]re\b/g, " are"],
  [/['’]ve\b/g, " have"],
  [/n['’]t\b/g, " not"],
  [/['’](?:s|d|ll)\b/g, ""],
] as const;
/** "I'm" and "I am" say the same. */
const writeOut = (text: string) =>
  SHORT_FORMS.reduce((long, [short, written]) => long.replace(short, written), text);

/** "My mother's dentist", and also "My sister's tall". */
const OWNED = /(?<![\p{L}\p{M}])([\p{L}\p{M}]+)['’]s? +([\p{L}\p{M}]+)/gu;

/** Whether a statement names an owner whom the other leaves out: "My mother's dentist is Dr Osei" is not "My dentist is Dr Osei". */
function isOfAnother(text: string, other: string): boolean {
  const others = new Set(splitWords(other));
  const lacks = (words: string) => splitWords(words).some((word) => !others.has(word));
  // Nor is "My mother's sister is ill" the same as "My mother is ill".
  const isShortened = saysNoMore(writeOut(other), writeOut(text));
  return [...listMatches(text, OWNED)].some(
    ([, owner = "", owned = ""]) => lacks(owner) || (isShortened && lacks(owned)),
  );
}

/** A sentence's beginning is taken along with its first word, which is written like a name whatever it says. */
const WRITTEN_LIKE_NAMES =
  /(?:^|[.!?:])\s*\p{Lu}[\p{L}\p{M}]+|(?<![\p{L}\p{M}\p{N}_])(\p{Lu}[\p{L}\p{M}]+)/gu;

/** The words after a sentence's first one that are written like names, as the list of telling words has them. */
const namesIn = (text: string): Set<string> =>
  new Set([...listMatches(text, WRITTEN_LIKE_NAMES)].flatMap(([, name = ""]) => splitWords(name)));

/** The words of one that the other lacks and that make it another statement: a name, a number, a "not", or what tells enough. */
function listDecisive(text: string, other: string, enough = NAME): string[] {
  const [others, names, telling] = [new Set(splitWords(other)), namesIn(text), tellingTermsOf(text)];
  const tells = (word: string) =>
    Math.max(0, ...[...tellingTermsOf(word).keys()].map((term) => telling.get(term) ?? 0));
  return splitWords(text).filter(
    (word) =>
      !others.has(word) &&
      (/\p{N}/u.test(word) || names.has(word) || isNegation(word) || tells(word) >= enough),
  );
}

/**
 * "same", or "rival" where one word stands in the other's place: "I live in Bergen" and "I live in Oslo". The same only
 * leaves words out, as "I had a dog" is not "I have a dog". What is unwanted is the same in other words too.
 */
export function compareStatements(
  first: string,
  second: string,
  isUnwanted = false,
): "same" | "rival" | undefined {
  const [one, other] = [writeOut(first), writeOut(second)];
  const [own, given] = [new Set(splitWords(one)), new Set(splitWords(other))];
  const common = [...own].filter((word) => given.has(word)).length;
  // A quick test, as a statement is compared with hundreds.
  if (2 * common < Math.max(own.size, given.size)) return undefined;
  const isRepetition =
    (isUnwanted || saysNoMore(one, other) || saysNoMore(other, one)) &&
    !isOfAnother(first, second) &&
    !isOfAnother(second, first);
  if (isRepetition && listDecisive(one, other).length === 0 && listDecisive(other, one).length === 0) {
    const [terms, others] = [tellingTermsOf(one), tellingTermsOf(other)];
    const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);
    const shared = sum([...terms].map(([term, telling]) => (others.has(term) ? telling : 0)));
    const all = Math.max(sum(terms.values()), sum(others.values()));
    if (all === 0 ? common === Math.max(own.size, given.size) : shared / all >= SAME) return "same";
  }
  return own.size === given.size && common === own.size - 1 && own.size > 2 ? "rival" : undefined;
}

/** So much a word tells, at least, if another in its place makes another statement. */
const TELLING = 0.2;

/**
 * Whether each has a telling word in the place of the other's: "in the evening" where that says "in the morning". "I got
 * divorced" only says "I am divorced" in other words.
 */
export function replacesWord(first: string, second: string): boolean {
  const [one, other] = [tellingTermsOf(writeOut(first)), tellingTermsOf(writeOut(second))];
  const tellsMore = (terms: typeof one, known: typeof one) =>
    [...terms].some(([term, telling]) => telling >= TELLING && !known.has(term));
  return tellsMore(one, other) && tellsMore(other, one);
}

/** Whether a statement tells what the other leaves out: "I can't eat nuts or fish" where that says "I can't eat nuts". */
export const addsWord = (text: string, other: string): boolean =>
  listDecisive(writeOut(text), writeOut(other), TELLING).length > 0;

/** Whether two statements take up the same words of what they contradict: a deadline that has moved twice. */
function takeUpSame(text: string, other: string, contradicted: string): boolean {
  const known = tellingTermsOf(contradicted);
  const [own, others] = [text, other].map((said) =>
    [...tellingTermsOf(said).keys()].filter((term) => known.has(term)).sort(),
  );
  return String(own) !== "" && String(own) === String(others);
}

/** Whether each tells something of which the other doesn't: where Anna lives now, and what she does now. */
function tellOfTwoThings(text: string, other: string): boolean {
  const [own, others] = [listFactKinds(text), listFactKinds(other)];
  return [...own].some((kind) => !others.has(kind)) && [...others].some((kind) => !own.has(kind));
}

/**
 * Whether one of two statements that contradict a memory can stand in the other's place, as two homes do. "We broke up" and "I
 * moved to Oslo" may have changed one memory, and both hold.
 */
export function mayReplace(text: string, other: string, contradicted: string): boolean {
  const kinds = listChangingKinds(other);
  return (
    compareStatements(text, other) !== undefined ||
    listChangingKinds(text).some((kind) => kinds.includes(kind)) ||
    (takeUpSame(text, other, contradicted) && !tellOfTwoThings(text, other))
  );
}

/**
 * Whom a statement is about, where it begins with a name: "Kim lives in Porto". Other languages begin with any verb, as in
 * "Vendí el Kia".
 */
export function subjectOf(text: string): string | undefined {
  if (!isEnglish(text)) return undefined;
  const [first = ""] = splitWords(text);
  return [...tellingTermsOf(first).values()].some((telling) => telling === 1) ? first : undefined;
}

/** False where two statements are about different people or things by name. */
export const mayBeSame = (subject: string | undefined, other: string | undefined): boolean =>
  subject === undefined || other === undefined || subject === other;
