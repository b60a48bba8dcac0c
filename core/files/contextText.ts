/** What a model is told of the user's files: the beginning of each, as many as there is room for. */

import { readdir } from "node:fs/promises";
import { cutBeforeSecret, LONGEST_SECRET } from "#common/redaction/cutBeforeSecret.ts";
import type { IndexedPathEntry } from "./indexedPaths.ts";
import { readText, textFiles } from "./textFiles.ts";

const MAX_CONTEXT_FILES = 60;
/** UTF-8 bytes of all pieces. */
const MAX_CONTEXT_BYTES = 120 * 1024;
/** Characters from the start of each file. */
const MAX_FILE_CHARACTERS = 16_384;
/** No character takes more bytes than this. */
const BYTES_OF_CHARACTER = 3;
/** With enough beyond the cut to see a key that lies on it. */
const READ_BYTES = MAX_FILE_CHARACTERS * BYTES_OF_CHARACTER + LONGEST_SECRET;
/** A chat turn waits for its context, and disks answer several questions as fast as one. */
const ENTRIES_AT_ONCE = 16;

export function createContextPieces() {
  const pieces: string[] = [];
  const paths: string[] = [];
  let bytes = 0;
  return {
    get count() {
      return pieces.length;
    },
    /** Whether the file's piece still fits. What holds no text has none to offer and fits everywhere. */
    add(path: string, text: string): boolean {
      const start = cutBeforeSecret(text, MAX_FILE_CHARACTERS);
      if (start.includes("\0")) return true;
      const piece = `--- ${path} ---\n${start}`.toWellFormed();
      const length = Buffer.byteLength(piece);
      if (bytes + length > MAX_CONTEXT_BYTES) return false;
      pieces.push(piece);
      paths.push(path);
      bytes += length;
      return true;
    },
    paths: paths as readonly string[],
    text: () => pieces.join("\n\n"),
  };
}

type Entry = Pick<IndexedPathEntry, "path" | "sourceType">;
interface Beginning {
  readonly file: string;
  readonly text: string;
}

const listReadable = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

/** The beginning of each file of an entry. What cannot be read is left out. */
export async function* beginnings({ path, sourceType }: Entry): AsyncGenerator<Beginning> {
  for await (const file of sourceType === "folder" ? textFiles(path, listReadable) : [path]) {
    const text = await readText(file, READ_BYTES).catch(() => undefined);
    if (text !== undefined) yield { file, text };
  }
}

/** As many of them as a context can hold. */
async function fittingBeginnings(entry: Entry): Promise<Beginning[]> {
  const pieces = createContextPieces();
  const found: Beginning[] = [];
  for await (const beginning of beginnings(entry)) {
    found.push(beginning);
    if (!pieces.add(beginning.file, beginning.text) || pieces.count >= MAX_CONTEXT_FILES) break;
  }
  return found;
}

export interface FileContext {
  readonly text: string;
  /** The files that stand in it. */
  readonly paths: readonly string[];
}

/** Ends at the first file for which there is no room. */
export async function readFileContext(entries: readonly Entry[]): Promise<FileContext> {
  const pieces = createContextPieces();
  const result = () => ({ text: pieces.text(), paths: pieces.paths });
  const waiting = [...entries];
  const begun = waiting.splice(0, ENTRIES_AT_ONCE).map(fittingBeginnings);
  for (let found = begun.shift(); found; found = begun.shift()) {
    for (const { file, text } of await found)
      if (pieces.count >= MAX_CONTEXT_FILES || !pieces.add(file, text)) return result();
    begun.push(...waiting.splice(0, 1).map(fittingBeginnings));
  }
  return result();
}
