/** The values in a table of JSON arrays, as spreadsheets' and databases' tools answer: `[["User","Password"],["ada","…"]]`. */
import { listMatches } from "../listMatches.ts";
import { readRows } from "./dumpedValues.ts";

/** In a string of JSON, each has a backslash before it. */
const QUOTE = String.raw`\\?["']`;
const NAME = String.raw`${QUOTE}[^"'\\\n]{0,80}${QUOTE}`;
const BETWEEN_NAMES = new RegExp(String.raw`${QUOTE}\s*,\s*${QUOTE}`);
/** The rows follow in the same array, or in one of their own: `{"columns": […], "rows": [[…]]}`. */
const HEAD = new RegExp(
  String.raw`\[\s{0,40}(?<names>${NAME}(?:\s{0,40},\s{0,40}${NAME}){0,60})\s{0,40}\]\s{0,40},\s{0,40}(?:${QUOTE}\w{1,40}${QUOTE}\s{0,4}:\s{0,4}\[\s{0,40})?(?=\[)`,
  "g",
);
/**
 * One value of a row, or what begins or ends the row. Behind the last one comes no comma, and a text may be cut off anywhere:
 * its value ends with the line, which JSON doesn't break inside of one.
 * No spreadsheet has a longer cell.
 */
const IN_ROW =
  /[\s,]*(?:(?<open>\[)|(?<close>\](?=\s{0,40},\s{0,40}\[))|(?<quote>\\?["'])(?<value>(?:[^\\\n]|\\.){0,50000}?)(?:\k<quote>|\\?$)|[\w.+-]+)/dmy;

/** `choose` answers which of the columns are wanted. */
export function* findArrayValues<Column extends { readonly column: number }>(
  text: string,
  choose: (names: readonly string[]) => readonly Column[],
) {
  let done = 0;
  for (const { 0: found, groups, index } of listMatches(text, HEAD)) {
    if (index < done) continue;
    const columns = choose((groups?.names ?? "").replaceAll("\\", "").split(BETWEEN_NAMES));
    if (columns.length > 0) done = yield* readRows(text, index + found.length, IN_ROW, columns);
  }
}
