/** Names that the save dialog proposes. */

/** No system's file name may hold these, and none may end in a dot or a blank. */
export function safeFileName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what is replaced
  return name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, "-").replace(/[. ]+$/, "") || "-";
}

/** Today's date in UTC, as 2027-01-31. */
export function utcDate(now: number = Date.now()): string {
  return new Date(now).toISOString().slice(0, 10);
}
