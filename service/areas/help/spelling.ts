/** Typing mistakes: a word that no article has is taken for the one that differs by a letter or two. */

const WORD = /\p{L}{4,}/gu;
const MOST_CORRECTED = 12;
/** A second mistake is likelier in a long word, and two letters make another word of a short one. */
const allowedIn = (word: string) => (word.length < 7 ? 1 : 2);

/** Letters left out, added, changed or swapped with their neighbour. Beyond `limit` it only says "more". */
export function countMistakes(one: string, other: string, limit: number): number {
  if (Math.abs(one.length - other.length) > limit) return limit + 1;
  let before: number[] = [];
  let row = Array.from({ length: other.length + 1 }, (_, at) => at);
  for (let at = 1; at <= one.length; at++) {
    const next = [at];
    for (let to = 1; to <= other.length; to++) {
      const isSame = one[at - 1] === other[to - 1];
      const isSwapped = at > 1 && to > 1 && one[at - 1] === other[to - 2] && one[at - 2] === other[to - 1];
      next[to] = Math.min(
        (row[to] ?? 0) + 1,
        (next[to - 1] ?? 0) + 1,
        (row[to - 1] ?? 0) + (isSame ? 0 : 1),
        isSwapped ? (before[to - 2] ?? 0) + 1 : Number.POSITIVE_INFINITY,
      );
    }
    if (Math.min(...next) > limit) return limit + 1;
    [before, row] = [row, next];
  }
  return row[other.length] ?? 0;
}

/** `isWord` tells an unknown word that is written rightly, such as "printer". */
export function createSpelling(texts: Iterable<string>, isWord: (word: string) => boolean) {
  const counts = new Map<string, number>();
  for (const text of texts)
    for (const [word] of text.toLowerCase().matchAll(/\p{L}+/gu))
      counts.set(word, (counts.get(word) ?? 0) + 1);

  function correct(typed: string): string {
    const word = typed.toLowerCase();
    const allowed = allowedIn(word);
    let best: { known: string; mistakes: number; count: number } | undefined;
    for (const [known, count] of counts) {
      if (known.length < 4) continue;
      const mistakes = countMistakes(word, known, best?.mistakes ?? allowed);
      if (mistakes > (best?.mistakes ?? allowed)) continue;
      if (!best || mistakes < best.mistakes || count > best.count) best = { known, mistakes, count };
    }
    return best?.known ?? typed;
  }
  const isKnown = (word: string) => counts.has(word.toLowerCase()) || isWord(word.toLowerCase());
  return (text: string): string => {
    // Each is compared with all words there are. A text with more of them is in another language, or made up.
    let unknown = 0;
    return text.replace(WORD, (word) => (isKnown(word) || ++unknown > MOST_CORRECTED ? word : correct(word)));
  };
}
