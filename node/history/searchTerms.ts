/** Turns texts and what a user typed into terms for the history's full-text index. */
import { foldText } from "#common/foldText.ts";

const WORD = /[\p{L}\p{N}\p{M}]+/gu;

/** The words as they were written, for a search in the texts themselves. */
export const wordsOf = (text: string): string[] => text.normalize("NFC").match(WORD) ?? [];

/** The index takes a whole sentence of these scripts for one word, so their words are looked for in the text. */
export const isUnspaced = (text: string) =>
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u.test(text);

const [PRIVATE_SIGNS, COUNT] = [0xe000, 0x1900];

/** A text as the index gets it. There vowel signs would end their word, so signs that count as letters stand for them. */
export const toIndexed = (text: string): string =>
  foldText(text).replace(/\p{M}/gu, (sign) =>
    String.fromCharCode(PRIVATE_SIGNS + ((sign.codePointAt(0) ?? 0) % COUNT)),
  );

/** Within longer words they say nothing: "C++" is no part of "carrots". */
const SHORT = /^[a-z\d]{1,2}$/;
const ENDS_IN_WORD = /[\p{L}\p{N}\p{M}]$/u;

/** The words that all have to occur, in folded letters. A short one stands alone, unless it is only being typed. */
export function readQuery(query: string) {
  const words = foldText(query).match(WORD) ?? [];
  const typed = ENDS_IN_WORD.test(query.trimEnd()) ? words.length - 1 : -1;
  return words.map((word, at) => ({
    word,
    isTyped: at === typed,
    standsAlone: at !== typed && SHORT.test(word),
  }));
}

/** What the index is asked for. */
export function searchTerms(query: string) {
  const words = readQuery(query);
  const term = (word: string, isBeginning: boolean) => `"${toIndexed(word)}"${isBeginning ? "*" : ""}`;
  return {
    /** Of a message that has every word, the last one at least as a beginning: people search while they type. */
    together: words.map(({ word, isTyped }) => term(word, isTyped)).join(" "),
    /** Each by itself, and also as the beginning of its other forms: "train" finds "trains". */
    apart: words.map(({ word, standsAlone }) => term(word, !standsAlone)),
  };
}
