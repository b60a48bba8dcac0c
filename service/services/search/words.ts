/** The words by which texts are matched. Nothing here knows meanings: two texts fit when they share words. */

const STOP_WORDS = new Set(
  `a about after again all also am an and any are as at be because been before being between both but by can could did
  do does doing don for from get give got had has have he her here hers him his how i if in into is it its just know let
  like ll m make me more most much my need no not now of off on one only or other our out over please re s said say she
  should so some such t tell than thank thanks that the their them then there these they this those to too under up us
  use ve very want was we were what when where which while who whom why will with would yes you your`.split(
    /\s+/,
  ),
);

const WORD = /[\p{L}\p{N}\p{M}]+/gu;
/** Scripts that are written without blanks; they are matched by pairs of characters. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u;
const LONGEST_WORD = 40;

/** Every word of a text, in lower case. */
export function splitWords(text: string): string[] {
  const words: string[] = [];
  for (const word of text.toLowerCase().match(WORD) ?? []) {
    if (word.length > 2 && UNSPACED.test(word))
      for (let at = 0; at < word.length - 1; at++) words.push(word.slice(at, at + 2));
    else words.push(word.slice(0, LONGEST_WORD));
  }
  return words;
}

/** Cuts common English endings, so that "trains" finds "train". The stem is always a beginning of its word. */
export const stem = (word: string): string =>
  word.length < 4 ? word : word.replace(/(?<=.{3})(?:ies|ing|ed|es|[ey]|(?<!s)s)$/, "");

/** The distinct stems that say something about a text, the most frequent first. */
export function keywordsOf(text: string): string[] {
  const wordCounts = new Map<string, number>();
  for (const word of splitWords(text)) wordCounts.set(word, (wordCounts.get(word) ?? 0) + 1);
  const counts = new Map<string, number>();
  for (const [word, count] of wordCounts) {
    if (STOP_WORDS.has(word)) continue;
    const keyword = stem(word);
    counts.set(keyword, (counts.get(keyword) ?? 0) + count);
  }
  return [...counts].sort((a, b) => b[1] - a[1]).map(([keyword]) => keyword);
}

export function countShared(keywords: readonly string[], others: readonly string[]): number {
  const known = new Set(others);
  return keywords.filter((keyword) => known.has(keyword)).length;
}

const PASSAGE_LENGTH = 1_200;
const PASSAGE_STEP = 600;

/** The stretch of a long text that holds most of the keywords; its opening when it holds none. */
export function bestPassage(text: string, keywords: readonly string[]): string {
  let best = { start: 0, found: 0 };
  for (let start = 0; start === 0 || start + PASSAGE_STEP < text.length; start += PASSAGE_STEP) {
    const passage = text.slice(start, start + PASSAGE_LENGTH).toLowerCase();
    const found = keywords.filter((keyword) => passage.includes(keyword)).length;
    if (found > best.found) best = { start, found };
  }
  const passage = text.slice(best.start, best.start + PASSAGE_LENGTH);
  const fromWholeWord = best.start > 0 ? passage.replace(/^\S{1,80}\s+/, "…") : passage;
  return fromWholeWord.trim().toWellFormed();
}
