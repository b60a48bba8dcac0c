/** The text of an added path for the on-device index: the beginning of each file, as many as there is room for. */

import { cutBeforeSecret, LONGEST_SECRET } from "#common/redaction/cutBeforeSecret.ts";
import type { IndexedPathEntry } from "./indexedPaths.ts";
import { readText, textFiles } from "./textFiles.ts";

/** UTF-8 bytes of all pieces. */
const MAX_CONTEXT_BYTES = 120 * 1024;
/** Characters from the start of each file. */
export const BEGINNING = 16_384;
/** No character takes more bytes than this. */
const BYTES_OF_CHARACTER = 3;
/** With enough beyond the cut to see a key that lies on it. */
export const bytesFor = (characters: number): number => characters * BYTES_OF_CHARACTER + LONGEST_SECRET;

export function createContextPieces() {
  const pieces: string[] = [];
  let bytes = 0;
  return {
    get count() {
      return pieces.length;
    },
    /** Whether the file's piece still fits. What holds no text has none to offer and fits everywhere. */
    add(path: string, text: string): boolean {
      const start = cutBeforeSecret(text, BEGINNING);
      if (start.includes("\0")) return true;
      const piece = `--- ${path} ---\n${start}`.toWellFormed();
      const length = Buffer.byteLength(piece);
      if (bytes + length > MAX_CONTEXT_BYTES) return false;
      pieces.push(piece);
      bytes += length;
      return true;
    },
    text: () => pieces.join("\n\n"),
  };
}

type Entry = Pick<IndexedPathEntry, "path" | "sourceType">;
interface Beginning {
  readonly file: string;
  readonly text: string;
}

/** The beginning of each file of an entry. What cannot be read is left out. */
export async function* beginnings({ path, sourceType }: Entry): AsyncGenerator<Beginning> {
  for await (const file of sourceType === "folder" ? textFiles(path) : [path]) {
    const text = await readText(file, bytesFor(BEGINNING)).catch(() => undefined);
    if (text !== undefined) yield { file, text };
  }
}
