/**
 * What tools put in front of a file's lines: their numbers, as in "12→", "L12: " and "12 | ", the place that a search has found,
 * and the signs of a patch. A secret that only its place in the line tells, such as one in a table, is read without them.
 */
import { type PlainReading, readWith } from "../foldText.ts";
import { listMatches } from "../listMatches.ts";

/**
 * Only "\n" ends a line here: what looks for the lines around a number would go through all of a text that has others.
 * Telephone numbers, dates and keys hold numbers between hyphens too, so there only the name of a file counts.
 */
const NUMBER =
  /(?<![^\n])(?:[ \t]{0,8}(?:L\d{1,6}:|\d{1,6}(?:[→\t:]| ?\|)) ?|(?=[\d./-]{0,200}[A-Za-z_])[\w./-]{1,200}:\d{1,7}:|[\w./-]{1,200}?\.[A-Za-z]\w{0,9}-\d{1,7}-)/g;
/** Ports stand in the same place, behind the name of a server. */
const MOST_LINES = 1_000;

/** Whether each of the numbers counts its line. Below the head of a table they are its first cells. */
function findCounting(text: string): boolean[] {
  const found = Array.from(listMatches(text, NUMBER), ({ 0: written, index }) => {
    const [, file = "", number, sign = ""] = /^(.*?)(\d+)([^\d]*)$/s.exec(written) ?? [];
    return { index, file: file.trim(), number: Number(number), sign: sign.trim() || "\t" };
  });
  const follows = (at: number) => {
    const [before, one] = [found[at - 1], found[at]];
    if (!before || !one || text.indexOf("\n", before.index) !== one.index - 1) return false;
    const isPort = one.file !== "" && one.number > MOST_LINES;
    return one.file === before.file && one.number === before.number + 1 && !isPort;
  };
  let isCounting = false;
  return found.map(({ index, file, sign }, at) => {
    if (follows(at)) return isCounting;
    const above = text.lastIndexOf("\n", text.lastIndexOf("\n", index - 2) - 1);
    const isBelowHead = /[\t|]/.test(sign) && text.slice(Math.max(above, 0), index).includes(sign);
    isCounting = sign === "→" || file.includes("/") || (follows(at + 1) && !isBelowHead);
    return isCounting;
  });
}

function withoutNumbers(text: string): PlainReading | undefined {
  const counting = findCounting(text);
  let at = 0;
  return counting.includes(true)
    ? readWith(text, NUMBER, (found) => (counting[at++] ? "" : found))
    : undefined;
}

const HUNK = /^(?:@@|\*\*\* Add File)/m;
/** An empty line ends a patch, whose own empty lines have a sign. A key that follows begins with hyphens of its own. */
const FIRST_SIGN = /^(?!-----[A-Z])(?:@@|\*\*\* Add File|[^\r\n])|(?<=\n)(?=\r?\n)/gm;

function withoutSigns(text: string): PlainReading | undefined {
  if (!HUNK.test(text)) return undefined;
  let isInHunk = false;
  return readWith(text, FIRST_SIGN, (found) => {
    if (isInHunk && /^[+ -]$/.test(found)) return "";
    isInHunk = found.length > 1;
    return found;
  });
}

export function readWithoutMargins(plain: PlainReading): PlainReading {
  let reading = plain;
  for (const remove of [withoutNumbers, withoutSigns]) {
    const { placeOf } = reading;
    const next = remove(reading.text);
    if (next) reading = { text: next.text, placeOf: (at) => placeOf(next.placeOf(at)) };
  }
  return reading;
}
