/** Finds parts of words in SQLite's trigram index, which finds nothing shorter than three letters. */

/** So many pieces of a text leave few rows in which it can be. */
const ASKED_PIECES = 20;

export const isIndexedByTrigrams = (text: string): boolean => [...text].length >= 3 && !text.includes("\0");

/**
 * What the index is asked for: the text's pieces, so each row that is found has to be searched for the text itself. Asked for
 * the whole text, SQLite follows every piece through every place of a row, which takes seconds for many full stops.
 */
export function matchPieces(text: string): string {
  const letters = Array.from(text);
  // From all over the text: many titles begin alike.
  const step = Math.ceil((letters.length - 2) / ASKED_PIECES);
  const pieces = new Set<string>();
  for (let at = 0; at + 3 <= letters.length; at += step) pieces.add(letters.slice(at, at + 3).join(""));
  return [...pieces].map((piece) => `"${piece.replaceAll('"', '""')}"`).join(" ");
}
