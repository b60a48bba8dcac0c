/** Texts as vectors, by hashing their words: the same on every computer, and without any model. */
import { createHash } from "node:crypto";

export const DEFAULT_DIMENSIONS = 256;

const KNOWN_WORDS = 50_000;
const LONGEST_KNOWN_WORD = 40;

/** The first four bytes of a word's digest, doubled, plus one when the word counts negative. */
const known = new Map<string, number>();

function digestOf(word: string): number {
  const before = known.get(word);
  if (before !== undefined) return before;
  const digest = createHash("sha1").update(word).digest();
  const value = digest.readUInt32BE() * 2 + ((digest[4] ?? 0) & 1);
  if (known.size >= KNOWN_WORDS) known.clear();
  if (word.length <= LONGEST_KNOWN_WORD) known.set(word, value);
  return value;
}

/** Of length 1, or all zero for a text without letters and digits. */
export function embedText(text = "", { dimensions = DEFAULT_DIMENSIONS } = {}): number[] {
  const sums = new Float64Array(dimensions);
  for (const word of text.toLowerCase().match(/[a-z0-9]+/g) ?? []) {
    const digest = digestOf(word);
    const sign = digest % 2 === 0 ? 1 : -1;
    const bucket = Math.floor(digest / 2) % dimensions;
    sums[bucket] = (sums[bucket] ?? 0) + sign;
  }
  let squares = 0;
  for (const sum of sums) squares += sum * sum;
  const norm = Math.sqrt(squares) || 1;
  return Array.from(sums, (sum) => sum / norm);
}

export function cosineSimilarity(a: ArrayLike<number>, b: ArrayLike<number>): number {
  let product = 0;
  for (let at = 0; at < a.length; at++) product += (a[at] ?? 0) * (b[at] ?? 0);
  return product;
}
