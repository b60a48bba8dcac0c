/** The values in a database's dump by their columns, which each INSERT names, or else the CREATE TABLE above it. */
import { listMatches } from "../listMatches.ts";

const TABLE = String.raw`(?<table>[^\s();]{1,200})\s{0,5}`;
const CREATE = new RegExp(
  String.raw`\bcreate\s{1,5}table\s{1,5}(?:if\s{1,5}not\s{1,5}exists\s{1,5})?${TABLE}\((?<columns>(?:[^();]|\([^();]{0,200}\)){1,10000})\)`,
  "gi",
);
const INSERT = new RegExp(
  String.raw`\b(?:insert|replace)\s{1,5}(?:ignore\s{1,5})?(?:into\s{1,5})?${TABLE}(?:\((?<names>[^()]{1,1000})\)\s{0,5})?values`,
  "gi",
);
/** One value of a row, or what begins or ends the row. Behind the last one comes no comma. */
const IN_ROW =
  /[\s,]*(?:(?<open>\()|(?<close>\)(?=\s{0,40},))|(?:[a-z]|_\w{1,20}\s{0,3})?'(?<value>[^'\\]*(?:(?:''|\\[\s\S])[^'\\]*)*)'|[^\s,()';]+(?:\([^()]{0,80}\))?)/diy;

interface InColumn {
  readonly column: number;
}

/** The values of the wanted columns from there on, row by row, and after the last row where it ends. */
export function* readRows<Column extends InColumn>(
  text: string,
  from: number,
  inRow: RegExp,
  columns: readonly Column[],
) {
  let [at, end] = [0, from];
  inRow.lastIndex = from;
  for (let match = inRow.exec(text); match; match = inRow.exec(text)) {
    end = inRow.lastIndex;
    const { open, close, value } = match.groups ?? {};
    const column = columns.find((one) => one.column === at);
    const span = match.indices?.groups?.value;
    at = open || close ? 0 : at + 1;
    if (column && value && span) yield { column, value, span };
    inRow.lastIndex = end;
  }
  return end;
}

const withoutQuotes = (name: string) => name.replace(/["'`[\]]/g, "");

/** `choose` answers which of the columns are wanted. */
export function* findDumpedValues<Column extends InColumn>(
  text: string,
  choose: (names: readonly string[]) => readonly Column[],
) {
  let tables: Map<string, string[]> | undefined;
  const listColumns = (table: string) => {
    tables ??= new Map(
      Array.from(listMatches(text, CREATE), ({ groups = {} }) => [
        withoutQuotes(groups.table ?? ""),
        (groups.columns ?? "")
          .replace(/\([^()]*\)|'[^']*'/g, "")
          .split(",")
          .map((column) =>
            withoutQuotes(column)
              .trim()
              .replace(/\s[\s\S]*/, ""),
          ),
      ]),
    );
    return tables.get(withoutQuotes(table)) ?? [];
  };
  let done = 0;
  for (const { 0: found, groups = {}, index } of listMatches(text, INSERT)) {
    if (index < done) continue;
    const columns = choose(
      groups.names ? withoutQuotes(groups.names).split(",") : listColumns(groups.table ?? ""),
    );
    if (columns.length === 0) continue;
    done = yield* readRows(text, index + found.length, IN_ROW, columns);
  }
}
