/** Numbered placeholders such as [PERSON_001], and putting them into a text. */
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { escapeRegExp } from "#common/text.ts";

/** As this device writes them. Models may write them otherwise in an answer, which `restorePseudonyms` knows. */
export const PLACEHOLDER = /\[[A-Z_]{1,17}\d{3,}\]/g;

export const formatPlaceholder = (label: string, number: number): string =>
  `[${label}_${String(number).padStart(3, "0")}]`;

/** Also with the ending of a genitive, as in "Annas". The longest come first, so that "Ann Lee" is found before "Ann". */
export const patternOf = (words: readonly string[]) => {
  const escaped = words.toSorted((a, b) => b.length - a.length).map(escapeRegExp);
  return new RegExp(`(?<![\\p{L}\\p{N}])(?:${escaped.join("|")})(?!\\p{L}{2}|\\p{N})`, "gu");
};

/** One placeholder for each distinct word, numbered from the end of the text. A word in `known` keeps its own. */
export function assignPlaceholders(
  entities: readonly NamedEntity[],
  known: ReadonlyMap<string, string>,
  make: (group: string) => string,
): Map<string, string> {
  const byWord = new Map<string, string>();
  for (const { word, entity_group } of entities.toReversed()) {
    if (!byWord.has(word)) byWord.set(word, known.get(word) ?? make(entity_group));
  }
  return byWord;
}

/** `entities` are in text order and don't overlap. */
export function replaceEntities(
  text: string,
  entities: readonly NamedEntity[],
  placeholders: ReadonlyMap<string, string>,
): string {
  let result = "";
  let from = 0;
  for (const { start, end, word } of entities) {
    result += text.slice(from, start) + placeholders.get(word);
    from = end;
  }
  return result + text.slice(from);
}
