/** What a new text changes in a file, for the user who is to allow it: of a long one, nobody reads the whole again. */

/** Whole lines, from the first that changes to the last. */
export interface FileChange {
  /** The number of the first one. */
  readonly line: number;
  readonly removed: string;
  readonly added: string;
}

/** Beyond this, the change says no more than the whole text. */
const LONGEST = 20_000;

/** Nothing for a new file, and for a change that is most of it. */
export function findChange(before: string, after: string): FileChange | undefined {
  if (before === "") return undefined;
  const [old, next] = [before, after].map((text) => text.split(/(?<=\n)/)) as [string[], string[]];
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && old[start] === next[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-end - 1) === next.at(-end - 1)) end++;
  const [removed, added] = [old, next].map((lines) => lines.slice(start, lines.length - end).join("")) as [
    string,
    string,
  ];
  if (removed.length > LONGEST || added.length > LONGEST) return undefined;
  return { line: start + 1, removed, added };
}
