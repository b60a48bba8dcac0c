/** Which names a file may bear. */

/** No system's file name may hold these, and none may end in a dot or a blank. */
export function safeFileName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what is replaced
  return name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, "-").replace(/(?<![. ])[. ]+$/, "") || "-";
}

/**
 * Whether a file here may bear the name that it has on another computer. A colon opens a hidden stream of a file on
 * Windows; Linux gives no sign a meaning but the two that this leaves out.
 */
export const isFileNameHere = (name: string, platform: string = process.platform): boolean =>
  platform === "linux" ? !/^\.{0,2}$|[/\0]/.test(name) : safeFileName(name) === name;

/** Today's date in UTC, as 2027-01-31. */
export function utcDate(now: number = Date.now()): string {
  return new Date(now).toISOString().slice(0, 10);
}
