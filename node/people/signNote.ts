/** What one of several people has written, as a model reads it: without author and day, "I" and "tomorrow" mean nothing. */
import { indentLines } from "#common/text.ts";
import { describeDays } from "../recall/passages.ts";

interface SignedNote {
  readonly authorName: string;
  readonly createdAt: string;
  readonly content: string;
}

/** Without a time zone, that of this computer counts. */
export const signNote = ({ authorName, createdAt, content }: SignedNote, timeZone?: string): string =>
  `${authorName}, ${describeDays(Date.parse(createdAt), undefined, timeZone)}: ${indentLines(content)}`;
