/** Files that the service sends: CSV, JSON lines, and the reply that makes a browser save one. */
import { type CsvCell, writeCsvRow } from "#common/csv.ts";

export const CSV = "text/csv; charset=utf-8";
export const JSON_LINES = "application/x-ndjson";

/** RFC 4180, with a header line. */
export const toCsv = <Column extends string>(
  columns: readonly Column[],
  rows: readonly Partial<Record<NoInfer<Column>, CsvCell>>[],
): string =>
  writeCsvRow(columns) + rows.map((row) => writeCsvRow(columns.map((column) => row[column]))).join("");

export const toJsonLines = (rows: readonly object[]): string =>
  rows.map((row) => `${JSON.stringify(row)}\n`).join("");

export const fileReply = (
  name: string,
  type: string,
  body: string | Uint8Array<ArrayBuffer> | ReadableStream,
  headers = {},
) =>
  new Response(body, {
    headers: {
      "Content-Type": type,
      "Content-Disposition": `attachment; filename="${name.replace(/[^\w.-]/g, "_")}"`,
      ...headers,
    },
  });
