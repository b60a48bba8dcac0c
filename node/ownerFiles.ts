/**
 * Small documents that only their owner may read. A write either replaces the whole file or leaves the
 * earlier one as it was: temporary file beside the target, flushed, then renamed.
 */
import { randomBytes } from "node:crypto";
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { mkdir, open, readFile, realpath, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { parseJson } from "#common/normalise.ts";
import { log } from "./log.ts";

const OWNER_FILE = 0o600;
const OWNER_FOLDER = 0o700;

/** Names the process, so that what a killed one left behind can be told from a write in progress. */
const besides = (path: string) => `${path}.${process.pid}.${randomBytes(6).toString("hex")}.tmp`;

const LEFTOVER = /\.(\d+)\.[0-9a-f]{12}\.tmp$/;

/** What killed processes left in a folder, each as large as the file that it was to become. */
export async function removeLeftovers(
  folder: string,
  names: readonly string[],
  fs: Pick<OwnerFs, "rm"> = { rm },
): Promise<void> {
  for (const name of names) {
    const pid = Number(LEFTOVER.exec(name)?.[1] ?? process.pid);
    try {
      if (pid !== process.pid) process.kill(pid, 0);
    } catch (failure) {
      if ((failure as { code?: string }).code === "ESRCH") await fs.rm(join(folder, name), { force: true });
    }
  }
}

/** Node's own calls, or a test's in their place. */
export type OwnerFs = Pick<typeof import("node:fs/promises"), "mkdir" | "open" | "rename" | "rm">;

/** On Windows a virus scanner or an indexer may hold the file for a moment. */
async function replace(fs: OwnerFs, from: string, to: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await fs.rename(from, to);
    } catch (failure) {
      const { code = "" } = failure as { code?: string };
      if (process.platform !== "win32" || tries === 5 || !["EPERM", "EACCES", "EBUSY"].includes(code)) {
        throw failure;
      }
      await wait(tries * 40);
    }
  }
}

/** Where a file that the user names lies. A write in the place of a link would cut it and leave its file as it was. */
export const followLink = (path: string): Promise<string> => realpath(path).catch(() => path);

export async function writeOwnerFile(
  path: string,
  content: string | Uint8Array | Iterable<string> | AsyncIterable<Uint8Array>,
  fs: OwnerFs = { mkdir, open, rename, rm },
): Promise<void> {
  await fs.mkdir(dirname(path), { recursive: true, mode: OWNER_FOLDER });
  const temporary = besides(path);
  try {
    const file = await fs.open(temporary, "wx", OWNER_FILE);
    try {
      await writeFile(file, content);
      await file.sync();
    } finally {
      await file.close();
    }
    await replace(fs, temporary, path);
  } catch (failure) {
    await fs.rm(temporary, { force: true });
    throw failure;
  }
}

/** For callers whose answer depends on the file being there already. */
export function writeOwnerFileSync(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true, mode: OWNER_FOLDER });
  const temporary = besides(path);
  try {
    const file = openSync(temporary, "wx", OWNER_FILE);
    try {
      const bytes = typeof content === "string" ? Buffer.from(content) : content;
      for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (failure) {
    rmSync(temporary, { force: true });
    throw failure;
  }
}

/** Where a file that can't be read any more is kept, so that its successor does not destroy it. */
export const makeDamagedFilePath = (path: string): string => `${path}.${Date.now()}.damaged`;

export function setAside(path: string): void {
  const kept = makeDamagedFilePath(path);
  renameSync(path, kept);
  log.warn(`${path} is damaged. It is kept as ${kept}, and a new one takes its place.`);
}

export const isMissing = (failure: unknown): boolean =>
  (failure as { code?: unknown } | null)?.code === "ENOENT";

function parsed(path: string, text: string): unknown {
  const value = parseJson(text);
  try {
    if (value === undefined) setAside(path);
  } catch {
    // Where nothing can be renamed, nothing can take the file's place either.
  }
  return value;
}

/**
 * The parsed document, or undefined where there is no file or its text is no JSON: such a file is set aside.
 * Other failures are thrown.
 */
export async function readJsonFile(path: string): Promise<unknown> {
  try {
    return parsed(path, await readFile(path, "utf8"));
  } catch (failure) {
    if (isMissing(failure)) return undefined;
    throw failure;
  }
}

/** The same without a wait, for what may start anew: a file that can't be read now counts as missing. */
export function readJsonFileSync(path: string): unknown {
  try {
    return parsed(path, readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}
