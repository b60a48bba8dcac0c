/** Writes CSV by RFC 4180, safe to open in a spreadsheet. */

export type CsvCell = string | number | boolean | null | undefined;

/** Plain decimals: JavaScript would write a small amount as 1e-7. */
const DECIMAL = new Intl.NumberFormat("en-US", { useGrouping: false, maximumFractionDigits: 10 });

/** A text that a spreadsheet would run as a formula gets an apostrophe in front. Numbers stay numbers. */
function writeCell(value: CsvCell): string {
  if (typeof value === "number") return DECIMAL.format(value);
  const text =
    typeof value === "string" && /^(?:\s*[=+\-@]|[\t\r])/.test(value) ? `'${value}` : String(value ?? "");
  return /[",;\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** One row, with its line end. */
export const writeCsvRow = (cells: readonly CsvCell[]): string => `${cells.map(writeCell).join(",")}\r\n`;

/** By its name, whether a file is such a table, or one with tabs. */
export const isTableName = (name: string): boolean => /\.[ct]sv$/i.test(name);
