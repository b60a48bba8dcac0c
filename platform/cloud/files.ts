/** Files that the service sends: CSV, JSON lines, and the reply that makes a browser save one. */
import { createHash } from "node:crypto";

export type Cell = string | number | boolean | null | undefined;

export const CSV = "text/csv; charset=utf-8";
export const JSON_LINES = "application/x-ndjson";

/** Plain decimals: JavaScript would write a small amount as 1e-7. */
const DECIMAL = new Intl.NumberFormat("en-US", { useGrouping: false, maximumFractionDigits: 10 });

function formatCell(cell: Cell): string {
  if (typeof cell === "number") return DECIMAL.format(cell);
  // A spreadsheet runs a text that begins like a formula; the apostrophe keeps it a text.
  const text = String(cell ?? "")
    .toWellFormed()
    .replace(/^(?=\s*[=+\-@]|[\t\r])/, "'");
  return /[",;\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export const toCsvLine = (cells: readonly Cell[]): string => `${cells.map(formatCell).join(",")}\r\n`;

/** RFC 4180, with a header line. */
export const toCsv = <Column extends string>(
  columns: readonly Column[],
  rows: readonly Partial<Record<NoInfer<Column>, Cell>>[],
): string => toCsvLine(columns) + rows.map((row) => toCsvLine(columns.map((column) => row[column]))).join("");

export const toJsonLines = (rows: readonly object[]): string => rows.map((row) => `${JSON.stringify(row)}\n`).join("");

export const sha256Hex = (text: string): string => createHash("sha256").update(text).digest("hex");

export const fileReply = (name: string, type: string, body: string | Uint8Array<ArrayBuffer>, headers = {}) =>
  new Response(body, {
    headers: {
      "Content-Type": type,
      "Content-Disposition": `attachment; filename="${name.replace(/[^\w.-]/g, "_")}"`,
      ...headers,
    },
  });
