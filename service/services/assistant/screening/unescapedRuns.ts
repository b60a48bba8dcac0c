/**
 * What stands between the characters that programs write differently from place to place. A tool shows a file with line
 * numbers, as a patch or inside JSON, and the model writes it back without: a placeholder for a whole key would bring the
 * numbers, signs and escapes of its lines into the file. Shells and settings of containers read a name behind a dollar sign,
 * unless it is doubled or escaped there.
 */
import { listMatches } from "#common/listMatches.ts";

const LINE_END = String.raw`(?:\r?\n|(?:\\+r)?\\+n)`;
/** A line's number, also behind the name of its file, the sign of a patch or a comment, and its indentation. */
const LINE_START = String.raw`(?:(?:\t|\\+t| ){0,200}(?:(?:[\w./-]{1,200}[:-])?L?\d{1,7}(?: ?[→|:-]|\t|\\+t))?(?:\t|\\+t| ){0,200}(?:[+<>|#*;]|-(?!-)|//)?(?:\t|\\+t| ){0,200})`;
const ESCAPE = String.raw`\\+(?:u[0-9a-fA-F]{4}|x[0-9a-fA-F]{2}|["'/bfnrt]|[^\w\\])?|&(?:(?:amp|lt|gt|quot|apos|nbsp);?|#(?:\d{2,6}|x[\da-fA-F]{2,6});)`;
/** A letter that programs write so which know only ASCII. */
const LETTER = String.raw`\\+u(?!00[0-9]|20[0-6]|3000|feff|FEFF)[0-9a-fA-F]{4}`;
/** One between plain letters gives nothing away, and may stay: "M\u00fcller". */
const WORD = `(?<word>(?:${LETTER}){2,}|(?<![A-Za-z])${LETTER}(?![A-Za-z]))`;
const KEY_MARKER = "-----(?:BEGIN|END) [A-Z ]{1,40}-----";
/** A code at the beginning of its line is found with the number in front. */
const FIRST_NUMBER = String.raw`^\d{1,7}→`;
const BETWEEN = new RegExp(
  `${WORD}|${FIRST_NUMBER}|${LINE_END}${LINE_START}|${ESCAPE}|${KEY_MARKER}|["'\`$&<>\\t\\r]`,
  "g",
);

const HAS_CONTENT = /[\p{L}\p{N}]/u;

/** The value with each such run replaced. */
export function replaceRuns(value: string, replace: (run: string) => string): string {
  let replaced = "";
  let done = 0;
  const add = (run: string) => {
    const content = run.trim();
    replaced += HAS_CONTENT.test(content) ? run.replace(content, () => replace(content)) : run;
  };
  for (const { 0: between, index, groups } of listMatches(value, BETWEEN)) {
    add(value.slice(done, index));
    replaced += groups?.word ? replace(between) : between;
    done = index + between.length;
  }
  add(value.slice(done));
  return replaced;
}
