/**
 * Finds the passages of the user's added files that bear on a question. Files are read where they lie, so that a change
 * counts from the next question on; the index of their words is kept in memory alone.
 */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, relative, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { sharePending } from "#node/queue.ts";
import { joinPassages, splitPassages } from "#node/recall/passages.ts";
import { createTextRecall } from "#node/recall/textRecall.ts";
import { MAX_FILE_CHARACTERS, READ_BYTES } from "./contextText.ts";
import type { IndexedPathEntry } from "./indexedPaths.ts";
import { readText, textFiles } from "./textFiles.ts";

type Entry = Pick<IndexedPathEntry, "path" | "sourceType">;

export interface FileContext {
  readonly text: string;
  /** The files that stand in it. */
  readonly paths: readonly string[];
}

export interface FilePassages {
  readonly path: string;
  /** The path from the added folder on: what lies above it names the user and others. */
  readonly name: string;
  /** The passages in their order, with "…" for what stands between them. */
  readonly text: string;
}

/** The first ones in the order of the list. */
const MAX_FILES = 2_000;
/** Of all files together. */
const CHARACTERS = 3_600;
/** So long a question waits while many files are read for the first time; then those that are known count. */
const PATIENCE_MS = 1_000;

const listReadable = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

async function* filesOf({ path, sourceType }: Entry): AsyncGenerator<string> {
  if (sourceType === "folder") yield* textFiles(path, listReadable);
  else yield path;
}

const nameWithin = (added: string, path: string) => relative(dirname(added), path).split(sep).join("/");

export function createFileRecall(listEntries: () => Promise<readonly Entry[]>) {
  const index = createTextRecall();
  /** Each file's passages, as of a state that its time and size tell. */
  const known = new Map<string, { state: string; name: string; passages: readonly string[] }>();

  async function follow(path: string, added: string): Promise<boolean> {
    const info = await stat(path).catch(() => undefined);
    if (!info) return false;
    const state = `${info.mtimeMs} ${info.size}`;
    if (known.get(path)?.state === state) return true;
    const text = await readText(path, READ_BYTES).catch(() => undefined);
    if (text === undefined) return false;
    const start = text.includes("\0") ? "" : cutBeforeSecret(text, MAX_FILE_CHARACTERS);
    const passages = splitPassages([start]);
    known.set(path, { state, name: nameWithin(added, path), passages });
    index.owe(path);
    return true;
  }

  const followFiles = sharePending(async () => {
    const present = new Set<string>();
    for (const entry of await listEntries())
      for await (const path of filesOf(entry)) {
        if (present.size >= MAX_FILES) break;
        if (await follow(path, entry.path)) present.add(path);
      }
    for (const path of known.keys())
      if (!present.has(path)) {
        known.delete(path);
        index.owe(path);
      }
  });

  return {
    /** Reads the files ahead of the first question. */
    async prepare(): Promise<void> {
      await followFiles();
      await index.choose("", (path) => known.get(path)?.passages);
    },
    async choose(question: string): Promise<FilePassages[]> {
      const following = followFiles();
      await Promise.race([following, wait(PATIENCE_MS, undefined, { ref: false })]);
      const read = (path: string) => known.get(path)?.passages;
      const chosen = await index.choose(question, read);
      return joinPassages(chosen, (path) => read(path) ?? [], CHARACTERS).map(({ id, text }) => ({
        path: id,
        name: known.get(id)?.name ?? basename(id),
        text,
      }));
    },
  };
}
export type FileRecall = ReturnType<typeof createFileRecall>;
