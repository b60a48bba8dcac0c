/** Finds parts of words in SQLite's trigram index, which finds nothing shorter than three letters. */

/** So many pieces of a text leave few rows in which it can be. */
const ASKED_PIECES = 20;

export const isIndexedByTrigrams = (text: string): boolean => [...text].length >= 3 && !text.includes("\0");

/**
 * What the index is asked for: the text's pieces, so each row that is found has to be searched for the text itself. Asked for
 * the whole text, SQLite follows every piece through every place of a row, which takes seconds for many full stops.
 */
export function matchPieces(text: string): string {
  const letters = Array.from(text.slice(0, 3 * ASKED_PIECES)).slice(0, ASKED_PIECES + 2);
  const pieces = new Set(letters.slice(2).map((_, at) => letters.slice(at, at + 3).join("")));
  return [...pieces].map((piece) => `"${piece.replaceAll('"', '""')}"`).join(" ");
}
