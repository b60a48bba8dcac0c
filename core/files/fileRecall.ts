/**
 * Finds the passages of the user's added files that bear on a question. Files are read where they lie, so that a change
 * counts from the next question on; the index of their words is kept in memory alone.
 */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, relative, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { hideNamedElsewhere } from "#common/redaction/namedElsewhere.ts";
import { sharePending } from "#node/queue.ts";
import { joinPassages, splitPassages } from "#node/recall/passages.ts";
import { createTextRecall } from "#node/recall/textRecall.ts";
import { BEGINNING, bytesFor } from "./contextText.ts";
import type { IndexedPathEntry } from "./indexedPaths.ts";
import { MAX_FILE_BYTES, MAX_FILES, readText, textFiles } from "./textFiles.ts";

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

/** Of all files together. */
const CHARACTERS = 3_600;
/**
 * So long a question waits while many files are read for the first time; then those that are known count. A busy computer
 * takes several seconds, and an answer without the files would be wrong.
 */
const PATIENCE_MS = 10_000;
const READ_TOGETHER = 32;
/** Of one file: some fifty pages. What only the rest of a file gives away as a secret is looked for as far. */
export const LONGEST_KNOWN = 96 * 1_024;
/** Of all files together. Once there are more, only the beginning of each further one is read: each page takes time. */
const ROOM = 20_000_000;
/** Once very many are read, each question waits only so long for what has changed among them. */
const FOLLOWING_PATIENCE_MS = 2_000;
const VERY_MANY = 1_000;

const listReadable = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

async function* filesOf({ path, sourceType }: Entry): AsyncGenerator<string> {
  if (sourceType === "folder")
    yield* textFiles(path, { list: listReadable, most: Number.POSITIVE_INFINITY, areSizesUnchecked: true });
  else yield path;
}

const nameWithin = (added: string, path: string) => relative(dirname(added), path).split(sep).join("/");

export function createFileRecall(listEntries: () => Promise<readonly Entry[]>) {
  const index = createTextRecall();
  /** Each file's passages, as of a state that its time and size tell. */
  const known = new Map<
    string,
    { state: string; name: string; passages: readonly string[]; length: number }
  >();
  let characters = 0;
  function forget(path: string): void {
    characters -= known.get(path)?.length ?? 0;
    known.delete(path);
  }

  async function follow(path: string, added: string): Promise<boolean> {
    const info = await stat(path).catch(() => undefined);
    if (!info?.isFile() || (path !== added && info.size > MAX_FILE_BYTES)) return false;
    const state = `${info.mtimeMs} ${info.size}`;
    if (known.get(path)?.state === state) return true;
    const most = characters < ROOM ? LONGEST_KNOWN : BEGINNING;
    const text = await readText(path, bytesFor(most)).catch(() => undefined);
    if (text === undefined) return false;
    const start = text.includes("\0") ? "" : cutBeforeSecret(text, most);
    forget(path);
    characters += start.length;
    known.set(path, {
      ...{ state, name: nameWithin(added, path) },
      ...{ passages: splitPassages([start]), length: start.length },
    });
    index.owe(path);
    return true;
  }

  let hasReadAll = false;
  const followFiles = sharePending(async () => {
    const present = new Set<string>();
    let group: string[] = [];
    const followGroup = async (addedPath: string) => {
      const isThere = await Promise.all(group.map((path) => follow(path, addedPath)));
      for (const [at, path] of group.entries()) if (isThere[at]) present.add(path);
      group = [];
    };
    for (const entry of await listEntries()) {
      for await (const path of filesOf(entry)) {
        if (present.size + group.length >= MAX_FILES) break;
        group.push(path);
        if (group.length === READ_TOGETHER) await followGroup(entry.path);
      }
      await followGroup(entry.path);
    }
    for (const path of known.keys())
      if (!present.has(path)) {
        forget(path);
        index.owe(path);
      }
    hasReadAll = true;
  });

  async function choose(question: string): Promise<FilePassages[]> {
    const following = followFiles();
    await Promise.race([
      following,
      wait(hasReadAll && known.size > VERY_MANY ? FOLLOWING_PATIENCE_MS : PATIENCE_MS, undefined, {
        ref: false,
      }),
    ]);
    const read = (path: string) => known.get(path)?.passages;
    const chosen = await index.choose(question, read, PATIENCE_MS);
    return joinPassages(chosen, (path) => read(path) ?? [], CHARACTERS).map(({ id, text }) => ({
      path: id,
      name: known.get(id)?.name ?? basename(id),
      text,
    }));
  }

  return {
    /** Reads the files ahead of the first question. */
    async prepare(): Promise<void> {
      await followFiles();
      await index.choose("", (path) => known.get(path)?.passages);
    },
    choose,
    /** The same for a question that leaves this computer. */
    chooseToSend: async (question: string): Promise<FilePassages[]> =>
      (await choose(question)).map((passages) => ({
        ...passages,
        text: hideNamedElsewhere(passages.text, known.get(passages.path)?.passages.join("\n") ?? ""),
      })),
  };
}
export type FileRecall = ReturnType<typeof createFileRecall>;
