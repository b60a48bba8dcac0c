/** What a person would read of a page or a feed. Each character is looked at once, whatever the page is like. */
import { decodeHTML } from "entities";
import { createPoliteYielder, mapYielding } from "../yielder.ts";

const SILENT = ["script", "style", "noscript", "svg", "template"];
const LINE_ENDS = new Set("p div li h1 h2 h3 h4 tr br item entry title".split(" "));

/**
 * These end no line within the row of a table. Each row stays one, and an empty cell a cell: otherwise a figure would stand
 * under its neighbour's heading.
 */
const IN_CELLS = ["p", "div", "br"];

/** Tags. To ask for the time after each takes longer than to read it. */
const READ_AT_ONCE = 1_000;

/** A comment, the beginning of a verbatim part, or a tag. */
const MARKUP = /<(?:!--|!\[CDATA\[|([/!?]?)([a-z][\w:-]*))/gi;

function endOf(markup: string, closing: string, from: number): number {
  const at = markup.indexOf(closing, from);
  return at < 0 ? markup.length : at + closing.length;
}

function endOfSilent(markup: string, name: string, from: number): number {
  const closing = new RegExp(`</${name}\\s*>`, "gi");
  closing.lastIndex = from;
  return closing.test(markup) ? closing.lastIndex : markup.length;
}

async function withoutMarkup(markup: string): Promise<string> {
  const yieldIfDue = createPoliteYielder();
  const pattern = new RegExp(MARKUP);
  let text = "";
  let isInRow = false;
  let [at, count] = [0, 0];
  for (let found = pattern.exec(markup); found; found = pattern.exec(markup)) {
    if (++count % READ_AT_ONCE === 0) await yieldIfDue();
    const [whole, sign, tag = ""] = found;
    const name = tag.toLowerCase();
    const after = pattern.lastIndex;
    const isCell = sign === "" && (name === "td" || name === "th");
    const endsLine = LINE_ENDS.has(name) && !(isInRow && IN_CELLS.includes(name));
    text += markup.slice(at, found.index) + (endsLine ? "\n" : isCell && isInRow ? " | " : " ");
    isInRow = isCell || (isInRow && name !== "tr" && name !== "table");
    if (whole === "<!--") at = endOf(markup, "-->", after);
    else if (name === "") at = after;
    else if (sign === "" && SILENT.includes(name)) at = endOfSilent(markup, name, after);
    else at = endOf(markup, ">", after);
    pattern.lastIndex = at;
  }
  return (text + markup.slice(at)).replaceAll("]]>", " ");
}

/**
 * An RSS or Atom feed up to the end of its first entries. A model that is not told takes them for all: what was offered today,
 * or for the least money.
 */
export function cutFeed(markup: string, maxEntries: number): string {
  const ends: number[] = [];
  for (const { index } of markup.matchAll(/<\/(?:item|entry)>/gi)) {
    ends.push(index);
    if (ends.length > maxEntries)
      return `${markup.slice(0, ends.at(-2))}\n[This feed has more entries. Only its first ${maxEntries} stand here.]`;
  }
  return markup;
}

const FEED = /<(?:rss|feed|rdf:rdf)\b/i;
/** None ends within an entity such as "&amp;". */
const PIECES = /.{1,50000}[^&]{0,40}/gs;
const tidyBlanks = (text: string) =>
  text.replace(/[^\S\n]{2,}|[^\S \n]/g, " ").replace(/ ?\n[ \n]+| \n/g, "\n");

async function readOnce(markup: string): Promise<string> {
  const pieces = (await withoutMarkup(markup)).match(PIECES) ?? [];
  const read = await mapYielding(pieces, (piece) => tidyBlanks(decodeHTML(piece)));
  return tidyBlanks(read.join("")).trim();
}

/** An entry of a feed is a page of its own, which most write with "&lt;" for "<". */
export async function readableText(markup: string, max: number): Promise<string> {
  const text = await readOnce(markup);
  const isFeed = FEED.test(markup.slice(0, 1_000));
  return (isFeed ? await readOnce(text) : text).slice(0, max).toWellFormed();
}
