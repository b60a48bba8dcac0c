/**
 * Finds the passages with which tables begin. Without the names of its columns, no row of a price list tells what an article
 * costs from what was paid for it.
 */
import type { Found } from "#node/recall/passages.ts";

/** As pages, PDFs and spreadsheets have them beside each other. */
const CELLS = /\t| \| |;\S|(?<!\d),\w/;
/** A longer line is a paragraph. */
const LONGEST_ROW = 1_000;

const isRow = (line: string): boolean => line.length <= LONGEST_ROW && CELLS.test(line);

/**
 * For each passage of a text, those that begin the table in which it lies: the part of it below the last line of words, which
 * can be another table with columns of its own, and the whole. Empty outside of tables.
 */
export function listTableHeads(text: string, passages: readonly string[]): number[][] {
  const whole = text.trim();
  let end = 0;
  const begins = passages.map((passage) => {
    const begin = end + whole.slice(end).search(/\S/);
    end = begin + passage.length;
    return begin;
  });
  const heads: number[][] = [];
  let part: number | undefined;
  let table: number | undefined;
  let [from, linesOfWords] = [0, 0];
  for (const line of whole.split("\n")) {
    const next = heads.length;
    if (isRow(line)) {
      part ??= begins[next] === from + line.search(/\S/) ? next : next - 1;
      table ??= part;
      linesOfWords = 0;
    } else {
      part = undefined;
      if (line.trim() !== "") linesOfWords++;
      // One names a group of rows, and more are a text between two tables.
      if (linesOfWords > 1) table = undefined;
    }
    from += line.length + 1;
    while ((begins[heads.length] ?? from) < from) heads.push([part, table].flatMap((head) => head ?? []));
  }
  return heads;
}

/** Each passage is followed by its heads: where there is little room, the rows come first. */
export function withHeads(
  found: readonly Found[],
  headsOf: (id: string) => readonly (readonly number[])[] | undefined,
): Found[] {
  const all = found.flatMap((one) => [
    one,
    ...(headsOf(one.id)?.[one.at] ?? []).map((at) => ({ id: one.id, at })),
  ]);
  return [...new Map(all.map((one) => [`${one.at} ${one.id}`, one])).values()];
}
