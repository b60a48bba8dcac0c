/** Whether a program can still write: nearly all of them need more than the last few blocks. */
import { statfsSync } from "node:fs";

const NEEDED = 1024 * 1024;

/** True where nobody can tell. */
export function hasDiskRoom(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize >= NEEDED;
  } catch {
    return true;
  }
}
