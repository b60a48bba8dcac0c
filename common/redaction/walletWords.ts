/**
 * The words that bring a wallet or a vault back. No name has to stand before them: all are of one list, to which no sentence
 * keeps for so long.
 */
import { wordlist } from "@scure/bip39/wordlists/english.js";
import { listMatches } from "../listMatches.ts";

const LISTED = new Set(wordlist);
const FEWEST = 12;
/** Chance hardly repeats one, as code and columns do. */
const FEWEST_DIFFERENT = 10;
/** Also numbered, as wallets show them. */
const SHORT_WORDS = /(?<![\p{L}\d])[a-z]{3,8}(?:[\s\d.,;:)|-]{1,12}[a-z]{3,8}(?!\p{L})){11,400}/giu;
const WORD = /[a-z]+|$/gi;

export function* findWalletWords(text: string) {
  for (const { 0: run, index } of listMatches(text, SHORT_WORDS)) {
    let [start, end] = [0, 0];
    let words: string[] = [];
    for (const { 0: word, index: at } of listMatches(run, WORD)) {
      if (LISTED.has(word.toLowerCase())) {
        if (words.length === 0) start = at;
        end = at + word.length;
        words.push(word);
        continue;
      }
      if (words.length >= FEWEST && new Set(words).size >= FEWEST_DIFFERENT)
        yield [index + start, index + end] as const;
      words = [];
    }
  }
}
