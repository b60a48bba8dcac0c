/** What a new text changes in a file, for the user who is to allow it: of a long one, nobody reads the whole again. */

/** Whole lines, from the first that changes to the last. */
export interface FileChange {
  /** The number of the first one. */
  readonly line: number;
  readonly removed: string;
  readonly added: string;
}

const LONGEST = 20_000;
const SHORTENED = 19_900;

/** How long it is stands first: nobody scrolls to the end of such a text. */
const shorten = (text: string) =>
  text.length > LONGEST
    ? `[${text.length.toLocaleString("en")} characters, which begin so:]\n${text.slice(0, SHORTENED)}`
    : text;

/** Nothing for a new file. Whoever replaces an old one with a short text must see that the rest of it goes. */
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
  return { line: start + 1, removed: shorten(removed), added: shorten(added) };
}
