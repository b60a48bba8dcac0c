/** Turns what a user typed into terms for the history's full-text index. */

export const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** The index takes a whole sentence of these scripts for one word, so their words are looked for in the text. */
export const isUnspaced = (text: string) =>
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u.test(text);

/** Every word has to occur, the last one at least as a beginning: people search while they type. */
export const searchTerms = (query: string): string =>
  wordsOf(query)
    .map((word, at, words) => `"${word}"${at === words.length - 1 ? "*" : ""}`)
    .join(" ");
