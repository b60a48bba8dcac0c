/** Which file a peer means, and whether the share's listing could have shown it. */
import { constants } from "node:fs";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { basename, isAbsolute, relative, resolve, sep } from "node:path";
import { messageOf } from "#node/errors.ts";
import { isHiddenFile, isHiddenFolder } from "./listTree.ts";

const refusal = () => new Error("E_PATH_TRAVERSAL");
const notAFile = () => new Error("E_NOT_A_FILE");

function checkNames(path: string): void {
  const parts = path.split(sep).filter(Boolean);
  const file = parts.pop() ?? "";
  if (parts.some(isHiddenFolder) || isHiddenFile(file)) throw refusal();
}

/**
 * The names are checked twice, as asked for and as the system reports them: one file can have several names,
 * and a colon opens a hidden stream of a file on Windows.
 */
async function resolveShared(sharePath: string, requested: string): Promise<string> {
  const root = resolve(sharePath);
  if (!(await stat(root)).isDirectory()) return root;
  const target = resolve(root, requested.replace(/^[/\\]+/, ""));
  const inside = relative(root, target);
  const isStream = process.platform === "win32" && inside.includes(":");
  if (inside.startsWith("..") || isAbsolute(inside) || isStream) throw refusal();
  checkNames(inside);
  const [realRoot, real] = await Promise.all([realpath(root), realpath(target)]);
  if (relative(realRoot, real) !== inside) throw refusal();
  return real;
}

export interface SharedFile {
  readonly file: FileHandle;
  readonly name: string;
  readonly size: number;
  /** Milliseconds since 1970. */
  readonly modifiedAt: number;
}

/** Fails with a text for the peer, which never names a path of this computer. */
export async function openShared(sharePath: string, requested: string): Promise<SharedFile> {
  let file: FileHandle | undefined;
  try {
    const path = await resolveShared(sharePath, requested);
    // A pipe would hold the call until somebody writes to it; a link may have taken the file's place since.
    const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
    file = await open(path, flags);
    const info = await file.stat();
    if (!info.isFile()) throw notAFile();
    return { file, name: basename(path), size: info.size, modifiedAt: info.mtimeMs };
  } catch (failure) {
    await file?.close();
    throw messageOf(failure).startsWith("E_") ? failure : notAFile();
  }
}
