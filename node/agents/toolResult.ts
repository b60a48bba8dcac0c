/** What a model is told of a tool's result: always whole JSON, and never cut without a word. */
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";

export const RESULT_MAX = 12_000;
/** Who can read on needs to know from where. */
const markCut = (text: string) => `${text} [after ${text.length} characters, cut here]`;
/** Texts are not shortened below this; after that, lists lose their last entries. */
const SHORTEST_TEXT = 200;

const cutPlainly = (text: string, max: number) => text.slice(0, max);

const writeWithin = (result: unknown, textMax: number, listMax: number, cut = cutPlainly) =>
  JSON.stringify(result ?? null, (_, value) => {
    if (typeof value === "string" && value.length > textMax) return markCut(cut(value, textMax));
    if (Array.isArray(value) && value.length > listMax)
      return [...value.slice(0, listMax), `[${value.length - listMax} more]`];
    return value;
  });

/** Whether the model is told less than the whole result. */
export const isTooLong = (result: unknown): boolean => JSON.stringify(result ?? null).length > RESULT_MAX;

/** Shortens the longest texts first, so that a page's elements and tabs outlast its text. */
export function writeToolResult(result: unknown): string {
  let [textMax, listMax] = [RESULT_MAX, RESULT_MAX];
  for (;;) {
    // The search for secrets is slow and only shortens, so it runs once, at the end.
    if (writeWithin(result, textMax, listMax).length <= RESULT_MAX)
      return writeWithin(result, textMax, listMax, cutBeforeSecret);
    if (textMax > SHORTEST_TEXT) textMax = Math.floor(textMax * 0.9);
    else if (listMax > 0) listMax = Math.floor(listMax * 0.7);
    else return JSON.stringify({ error: "The result is too large to show." });
  }
}
