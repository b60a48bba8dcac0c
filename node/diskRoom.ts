/** Whether a program can still write: nearly all of them need more than the last few blocks. */
import { statfsSync } from "node:fs";

const NEEDED = 1024 * 1024;

/** For whoever is not root. */
export function readFreeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

/** True where nobody can tell. */
export function hasDiskRoom(folder: string): boolean {
  try {
    return readFreeBytes(folder) >= NEEDED;
  } catch {
    return true;
  }
}
