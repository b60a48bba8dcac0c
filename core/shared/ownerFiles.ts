/**
 * Small documents that only their owner may read. A write either replaces the whole file or leaves the
 * earlier one as it was: temporary file beside the target, flushed, then renamed.
 */
import { randomBytes } from "node:crypto";
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeSync } from "node:fs";
import { mkdir, open, readFile, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";

const OWNER_FILE = 0o600;
const OWNER_FOLDER = 0o700;

const besides = (path: string) => `${path}.${randomBytes(6).toString("hex")}.tmp`;

export async function writeOwnerFile(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: OWNER_FOLDER });
  const temporary = besides(path);
  try {
    const file = await open(temporary, "wx", OWNER_FILE);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, path);
  } catch (failure) {
    await rm(temporary, { force: true });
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

export const isMissing = (failure: unknown): boolean =>
  (failure as { code?: unknown } | null)?.code === "ENOENT";

/** The parsed document, or undefined where there is no file or its text is no JSON. Other failures are thrown. */
export async function readJsonFile(path: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (failure) {
    if (isMissing(failure)) return undefined;
    throw failure;
  }
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
