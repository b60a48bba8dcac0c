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

/** Every word has to occur, the last one at least as a beginning: people search while they type. */
export const searchTerms = (query: string): string =>
  (foldText(query).match(WORD) ?? [])
    .map((word, at, words) => `"${toIndexed(word)}"${at === words.length - 1 ? "*" : ""}`)
    .join(" ");
