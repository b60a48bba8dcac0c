/** JSON texts that end in a line feed, on either end of a local connection. */
import { isRecord } from "#common/normalise.ts";

const LINE_FEED = 0x0a;

export interface LineReader {
  /** The lines that a new piece completes, or undefined when piece and unfinished line exceed the cap. */
  push(piece: Buffer): string[] | undefined;
}

/** Looks only at the new piece and joins a line once, so that a long line costs no more than its length. */
export function createLineReader(maxBytes = Number.POSITIVE_INFINITY): LineReader {
  let pending: Buffer[] = [];
  let pendingBytes = 0;
  return {
    push(piece) {
      if (pendingBytes + piece.length > maxBytes) return undefined;
      const lines: string[] = [];
      let start = 0;
      for (let end = piece.indexOf(LINE_FEED); end !== -1; end = piece.indexOf(LINE_FEED, start)) {
        const last = piece.subarray(start, end);
        lines.push((pending.length > 0 ? Buffer.concat([...pending, last]) : last).toString("utf8"));
        pending = [];
        pendingBytes = 0;
        start = end + 1;
      }
      if (start < piece.length) {
        pending.push(piece.subarray(start));
        pendingBytes += piece.length - start;
      }
      return lines;
    },
  };
}

/** The object that a line holds; "blank" for a line of white space, undefined for anything else. */
export function parseLine(line: string): Record<string, unknown> | "blank" | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    return line.trim() === "" ? "blank" : undefined;
  }
}
