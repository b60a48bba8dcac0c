/** From a text to the word pieces that a BERT model reads, and from their labels back to places in the text. */
import { listMatches } from "../../listMatches.ts";
import type { NamedEntity } from "./namedEntity.ts";

export interface WordPiece {
  readonly id: number;
  readonly start: number;
  readonly end: number;
  /** It goes on with the word of the piece before. */
  readonly continues: boolean;
}

type Encode = (word: string) => { ids: number[]; tokens: string[] };

/** BERT reads each punctuation mark and each Chinese character as a word of its own. */
const WORD = /[\p{P}\p{Script=Han}$+<=>^`|~]|[^\s\p{P}\p{Script=Han}$+<=>^`|~]+/gu;

/**
 * The tokenizer gives no offsets, so each word is encoded alone. Where the pieces don't spell the word (it is
 * unknown, or was normalised), each of them stands for the whole word.
 */
export function splitIntoPieces(text: string, encode: Encode): WordPiece[] {
  const encoded = new Map<string, ReturnType<Encode>>();
  const pieces: WordPiece[] = [];
  for (const { 0: word, index } of listMatches(text, WORD)) {
    const encoding = encoded.get(word) ?? encode(word);
    encoded.set(word, encoding);
    const spellings = encoding.tokens.map((token) => token.replace(/^##/, ""));
    const spellsWord = spellings.join("") === word;
    let start = index;
    encoding.ids.forEach((id, place) => {
      const end = start + (spellsWord ? (spellings[place] ?? "") : word).length;
      pieces.push({ id, start, end, continues: place > 0 });
      if (spellsWord) start = end;
    });
  }
  return pieces;
}

const OUTSIDE = "O";
/** The model takes 512 pieces, two of which mark the start and the end. */
const WINDOW = 510;
/** A name that the edge of one window cuts stands whole, with words around it, in the next. */
const OVERLAP = 64;

/** A piece that any window takes for part of an entity counts as one. */
export async function labelInWindows(
  ids: readonly number[],
  label: (ids: readonly number[]) => Promise<string[]>,
): Promise<string[]> {
  const labels = ids.map(() => OUTSIDE);
  for (let from = 0; from < ids.length; from += WINDOW - OVERLAP) {
    (await label(ids.slice(from, from + WINDOW))).forEach((found, index) => {
      if (labels[from + index] === OUTSIDE) labels[from + index] = found;
    });
    if (from + WINDOW >= ids.length) break;
  }
  return labels;
}

/**
 * The model is sure of a word's first piece alone, and leaves out some of the others: what is left of a rare name would still
 * tell it. So all pieces of a word get one label. "MISC" stands for what nobody hides, and comes last.
 */
function labelWholeWords(pieces: readonly WordPiece[], labels: readonly string[]): string[] {
  const whole: string[] = [];
  while (whole.length < pieces.length) {
    const start = whole.length;
    let end = start + 1;
    while (pieces[end]?.continues) end++;
    const found = labels.slice(start, end).filter((label) => label !== OUTSIDE);
    const label = found.find((one) => !one.endsWith("-MISC")) ?? found[0] ?? OUTSIDE;
    while (whole.length < end) whole.push(label);
  }
  return whole;
}

/** Joins neighbouring pieces of one group. "B-PER" begins an entity, unless it stands inside a word. */
export function groupEntities(
  text: string,
  pieces: readonly WordPiece[],
  labels: readonly string[],
): NamedEntity[] {
  const entities: NamedEntity[] = [];
  const whole = labelWholeWords(pieces, labels);
  pieces.forEach((piece, index) => {
    const label = whole[index] ?? OUTSIDE;
    if (label === OUTSIDE) return;
    const entity_group = label.slice(2);
    const goesOn = (piece.continues || label.startsWith("I-")) && whole[index - 1]?.slice(2) === entity_group;
    const start = (goesOn ? entities.pop()?.start : undefined) ?? piece.start;
    entities.push({ entity_group, start, end: piece.end, word: text.slice(start, piece.end) });
  });
  return entities;
}
