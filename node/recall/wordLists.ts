/** Tells which lists a text's words stand in. A list serves all languages, with accents or without. */
import { foldText } from "#common/foldText.ts";

const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Hangul}]/u;
export const WORD = /[\p{L}\p{N}\p{M}]+/gu;

/**
 * The lists hold beginnings of words. One that ends with a full stop is the whole word, and one that begins with a star may
 * stand in a compound. In scripts without blanks each may stand anywhere.
 */
export function createWordLists<Name extends string>(lists: Readonly<Record<Name, string>>) {
  type Entries = Map<string, Name[]>;
  /** The words by where in a text's word they may stand. */
  function sortWords() {
    const places = {
      whole: new Map() as Entries,
      beginning: new Map() as Entries,
      anywhere: new Map() as Entries,
    };
    for (const [name, words] of Object.entries<string>(lists))
      for (const entry of foldText(words).match(/\S+/g) ?? []) {
        const word = entry.replace(/^\*|\.$/g, "");
        const isAnywhere = entry.startsWith("*") || UNSPACED.test(word);
        const entries = places[isAnywhere ? "anywhere" : entry.endsWith(".") ? "whole" : "beginning"];
        entries.set(word, [...(entries.get(word) ?? []), name as Name]);
      }
    const longestOf = (entries: Entries) => Math.max(0, ...[...entries.keys()].map(({ length }) => length));
    return {
      ...places,
      longestBeginning: longestOf(places.beginning),
      longestAnywhere: longestOf(places.anywhere),
    };
  }
  /** Made with the first text: a program that only starts needs none. */
  let sorted: ReturnType<typeof sortWords> | undefined;

  return (text: string): Set<Name> => {
    const names = new Set<Name>();
    const add = (found: readonly Name[] | undefined) => {
      for (const name of found ?? []) names.add(name);
    };
    sorted ??= sortWords();
    const { whole, beginning, anywhere, longestBeginning, longestAnywhere } = sorted;
    for (const word of new Set(foldText(text).match(WORD))) {
      add(whole.get(word));
      for (let end = 2; end <= Math.min(word.length, longestBeginning); end++)
        add(beginning.get(word.slice(0, end)));
      for (let start = 0; start < word.length; start++)
        for (let end = start + 1; end <= Math.min(word.length, start + longestAnywhere); end++)
          add(anywhere.get(word.slice(start, end)));
    }
    return names;
  };
}
