/**
 * Changes of the user's files that come from another device. Each is made only while the file is still what it was when
 * the change was decided on: what the user writes meanwhile stays.
 */
import { createHash, randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { chmod, lstat, mkdir, readdir, realpath, rename, rm, utimes } from "node:fs/promises";
import { basename, dirname, extname, join, relative, sep } from "node:path";
import { CodedError } from "#node/errors.ts";
import { isMissing, removeLeftovers } from "#node/ownerFiles.ts";
import { isFileNameHere, safeFileName } from "../shared/fileName.ts";
import { ARRIVING, isHiddenFile, isHiddenFolder } from "./listTree.ts";
import { type FileState, stateOf } from "./syncPlan.ts";

const OWNER_MAY_CHANGE = 0o600;

export const CHANGED_MEANWHILE = "CHANGED_MEANWHILE";
const changedMeanwhile = () => new CodedError(CHANGED_MEANWHILE, "The file has changed meanwhile.");

/** The place of a shared path below a folder; none for a name that would lead elsewhere or means another file here. */
export function placeOf(folder: string, path: string): string | undefined {
  const parts = path.split("/");
  const isSafe = parts.every((part) => isFileNameHere(part) && !isHiddenFolder(part));
  return isSafe && !isHiddenFile(parts.at(-1) ?? "") ? join(folder, ...parts) : undefined;
}

async function readState(path: string): Promise<{ state: FileState; mode: number } | undefined> {
  const info = await lstat(path).catch((failure) => {
    if (isMissing(failure)) return undefined;
    throw failure;
  });
  if (info && !info.isFile()) throw changedMeanwhile();
  return info && { state: stateOf(info.size, info.mtimeMs), mode: info.mode & 0o777 };
}

async function expectState(path: string, expected: FileState | undefined): Promise<number | undefined> {
  const found = await readState(path);
  if (found?.state !== expected) throw changedMeanwhile();
  return found?.mode;
}

/** Half a millisecond more, so that no rounding on the way to the disk gives the one before. */
const setTime = (path: string, modifiedAt: number) => {
  const seconds = (Math.floor(modifiedAt) + 0.5) / 1_000;
  return utimes(path, seconds, seconds);
};

async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path)) hash.update(piece);
  return hash.digest("hex");
}

export const haveSameContent = async (one: string, other: string): Promise<boolean> =>
  (await hashFile(one)) === (await hashFile(other));

const LONGEST_NAME_BYTES = 255;

/** A free name beside the file that says whose version it is. */
async function nameVersion(path: string, device: string): Promise<string> {
  const ending = extname(path);
  const stem = [...basename(path, ending)];
  for (let count = 1; ; count++) {
    const addition = ` (${safeFileName(device)}${count > 1 ? ` ${count}` : ""})${ending}`;
    while (stem.length > 1 && Buffer.byteLength(stem.join("") + addition) > LONGEST_NAME_BYTES) stem.pop();
    const name = join(dirname(path), stem.join("") + addition);
    if (!(await lstat(name).catch(() => undefined))) return name;
  }
}

/** A link in the folder may lead out of it. */
async function openParent(root: string, path: string): Promise<void> {
  const parent = dirname(path);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  const within = relative(root, parent);
  const real = await realpath(parent);
  const expected = join(await realpath(root), within);
  if (real.split(sep).join("/") !== expected.split(sep).join("/"))
    throw new Error("The folder leads elsewhere.");
}

export interface Incoming {
  readonly root: string;
  readonly path: string;
  /** The file here when the change was decided on; undefined where there was none. */
  readonly here: FileState | undefined;
  /** Writes the other side's version to a path and tells when it was changed. */
  readonly fetch: (to: string) => Promise<{ modifiedAt: number }>;
  /** Whose version the one here is, when both have been changed: it stays beside the other. */
  readonly keepAs?: string | undefined;
  /** Puts the version here where its user can get it back. */
  readonly discard?: ((path: string) => Promise<void>) | undefined;
}

/** Answers the file's state afterwards. */
export async function takeFile({ root, path, here, fetch, keepAs, discard }: Incoming): Promise<FileState> {
  await openParent(root, path);
  // Bears the name of a write in progress, so that no device takes it for one of the user's files.
  const arriving = join(dirname(path), `${ARRIVING}${process.pid}.${randomBytes(6).toString("hex")}.tmp`);
  try {
    const { modifiedAt } = await fetch(arriving);
    await setTime(arriving, modifiedAt);
    // A file that was only dated anew has no earlier version to keep.
    const hasEarlier = (keepAs ?? discard) !== undefined && !(await haveSameContent(arriving, path));
    const beside = hasEarlier && keepAs !== undefined ? await nameVersion(path, keepAs) : undefined;
    const mode = await expectState(path, here);
    if (mode !== undefined) await chmod(arriving, mode | OWNER_MAY_CHANGE);
    if (beside !== undefined) await rename(path, beside);
    if (hasEarlier) await discard?.(path);
    await rename(arriving, path);
    return (await readState(path))?.state ?? "";
  } finally {
    await rm(arriving, { force: true });
  }
}

/** With `put`, the file goes where its user can get it back. */
export async function removeFile(
  path: string,
  here: FileState,
  put: (path: string) => Promise<void>,
): Promise<void> {
  await expectState(path, here);
  await put(path);
}

/** What a killed process left of its transfers. */
export async function removeInterrupted(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  await removeLeftovers(
    folder,
    names.filter((name) => name.startsWith(ARRIVING)),
  );
}

/** Makes a file the newest one, so that the device that lacks it takes it again. */
export async function renewFile(path: string): Promise<void> {
  await setTime(path, Date.now());
}
