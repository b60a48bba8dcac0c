/**
 * The source files under a folder. Notes are left out, since they hold what nobody means to send.
 * Folders come from anywhere, so a file counts by where it really lies: a link may lead
 * to somebody's keys, and a pipe never ends.
 */
import { constants, type Dirent } from "node:fs";
import { open, readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isCredentialFolder, isSensitivePath } from "#node/sensitivePaths.ts";

const MAX_FILES = 500;
const MAX_FILE_BYTES = 512 * 1024;

const SKIP_DIRS = [".git", "node_modules", "dist", "build", "release", ".venv", "target"];
const CODE = /.\.(?:[cm]?js|jsx|tsx?|py|go|rs)$/is;

/** Whether the daemon can find definitions in the file. */
export const isCode = (path: string): boolean => CODE.test(path);

/** Of a path that does not exist only the name counts. */
export async function leadsToSecrets(path: string): Promise<boolean> {
  return isSensitivePath(path) || isSensitivePath(await realpath(path).catch(() => path));
}

async function isReadableText(path: string): Promise<boolean> {
  if (await leadsToSecrets(path)) return false;
  const info = await stat(path).catch(() => undefined);
  return info?.isFile() === true && info.size <= MAX_FILE_BYTES;
}

/** Depth first, and only as far as the caller goes on asking. */
export async function* textFiles(
  root: string,
  list: (folder: string) => Promise<Dirent[]> = (folder) => readdir(folder, { withFileTypes: true }),
): AsyncGenerator<string> {
  let left = MAX_FILES;
  async function* visit(folder: string): AsyncGenerator<string> {
    if (left === 0) return;
    for (const entry of await list(folder)) {
      if (left === 0) return;
      const { name } = entry;
      if (entry.isDirectory()) {
        if (!SKIP_DIRS.includes(name) && !isCredentialFolder(name)) yield* visit(join(folder, name));
      } else if (isCode(name)) {
        const path = join(folder, name);
        if (!(await isReadableText(path))) continue;
        left--;
        yield path;
      }
    }
  }
  yield* visit(root);
}

/** The file's text, or its first bytes as text. */
export async function readText(path: string, maxBytes?: number): Promise<string> {
  const real = await realpath(path);
  if (isSensitivePath(path) || isSensitivePath(real)) throw new Error("The file may not be read.");
  // A link or a pipe may have taken the file's place since.
  const file = await open(
    real,
    constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
  );
  try {
    if (!(await file.stat()).isFile()) throw new Error("Only files can be read.");
    if (maxBytes === undefined) return await file.readFile("utf8");
    const start = Buffer.alloc(maxBytes);
    const { bytesRead } = await file.read(start, 0, maxBytes, 0);
    return start.toString("utf8", 0, bytesRead);
  } finally {
    await file.close();
  }
}
