/** The last three parts of a long path, which are enough to know it by. */
export function shortenPath(path: string): string {
  const parts = path.split(/[\\/]/);
  return parts.length > 3 ? `…/${parts.slice(-3).join("/")}` : path;
}
