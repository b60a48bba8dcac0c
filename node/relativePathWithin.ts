/** Where a path lies in a folder. */
import nodePath from "node:path";

/** Empty for the folder itself, undefined outside of it. A name such as "..tools" is one like any other. */
export function relativePathWithin(
  folder: string,
  path: string,
  { relative, isAbsolute, sep }: Pick<typeof nodePath, "relative" | "isAbsolute" | "sep"> = nodePath,
): string | undefined {
  const way = relative(folder, path);
  return way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way) ? undefined : way;
}
