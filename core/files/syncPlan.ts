/** Decides, file by file, what one side of a shared folder has to do so that both agree again. */
import type { TreeEntry } from "./listTree.ts";

/** A file's state, as its size and time tell it. */
export type FileState = string;
export const stateOf = (size: number, modifiedAt: number): FileState => `${size} ${Math.floor(modifiedAt)}`;
export const stateOfEntry = ({ sizeBytes = 0, modifiedAt = 0 }: TreeEntry): FileState =>
  stateOf(sizeBytes, modifiedAt);

/**
 * A file's states here and there when both sides held the same. Undefined on a side where it has a name since then that
 * is not shared.
 */
export type Agreed = readonly [here: FileState | undefined, there: FileState | undefined];

/** With `wait`, the other side takes over what was changed here. `compare`: both have changed it. */
export type Step = "none" | "fetch" | "remove" | "wait" | "compare";

export function planStep(here?: FileState, there?: FileState, agreed?: Agreed): Step {
  if (here === there) return "none";
  const isChangedHere = here !== agreed?.[0];
  const isChangedThere = there !== agreed?.[1];
  if (!isChangedThere) return isChangedHere ? "wait" : "none";
  // A change outlives a deletion, whichever side it was made on.
  if (there === undefined) return isChangedHere ? "wait" : "remove";
  if (here === undefined || !isChangedHere) return "fetch";
  return "compare";
}

/**
 * A disk that is not there leaves an empty folder behind or shows another disk's files, and a wrong command half of them.
 * Files that were only moved are there still, with their sizes and times.
 */
export function isFarTooSmall(
  missing: readonly string[],
  there: readonly FileState[],
  agreed: ReadonlyMap<string, Agreed>,
): boolean {
  const present = new Set(there);
  const lost = missing.filter((path) => !present.has(agreed.get(path)?.[1] ?? "")).length;
  return there.length === 0 || (lost > 10 && lost > agreed.size - lost);
}
