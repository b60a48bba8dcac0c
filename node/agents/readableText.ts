/** What a person would read of a page or a feed. Each character is looked at once, whatever the page is like. */
import { decodeHTML } from "entities";

const SILENT = ["script", "style", "noscript", "svg", "template"];
const LINE_ENDS = ["p", "div", "li", "h1", "h2", "h3", "h4", "tr", "br", "item", "entry", "title"];

/** A comment, the beginning of a verbatim part, or a tag. */
const MARKUP = /<(?:!--|!\[CDATA\[|([/!?]?)([a-z][\w:-]*))/gi;

function endOf(markup: string, closing: RegExp, from: number): number {
  closing.lastIndex = from;
  return closing.test(markup) ? closing.lastIndex : markup.length;
}

function withoutMarkup(markup: string): string {
  const parts: string[] = [];
  let at = 0;
  MARKUP.lastIndex = 0;
  for (let found = MARKUP.exec(markup); found; found = MARKUP.exec(markup)) {
    const [whole, sign, tag = ""] = found;
    const name = tag.toLowerCase();
    const after = MARKUP.lastIndex;
    parts.push(markup.slice(at, found.index), LINE_ENDS.includes(name) ? "\n" : " ");
    if (whole === "<!--") at = endOf(markup, /-->/g, after);
    else if (name === "") at = after;
    else if (sign === "" && SILENT.includes(name))
      at = endOf(markup, new RegExp(`</${name}\\s*>`, "gi"), after);
    else at = endOf(markup, />/g, after);
    MARKUP.lastIndex = at;
  }
  return [...parts, markup.slice(at)].join("").replaceAll("]]>", " ");
}

/** An RSS or Atom feed up to the end of its first entries. */
export function cutFeed(markup: string, maxEntries: number): string {
  let count = 0;
  for (const { index } of markup.matchAll(/<\/(?:item|entry)>/gi))
    if (++count === maxEntries) return markup.slice(0, index);
  return markup;
}

const FEED = /<(?:rss|feed|rdf:rdf)\b/i;
const readOnce = (markup: string) => decodeHTML(withoutMarkup(markup));

/** An entry of a feed is a page of its own, which most write with "&lt;" for "<". */
export const readableText = (markup: string, max: number): string =>
  (FEED.test(markup.slice(0, 1_000)) ? readOnce(readOnce(markup)) : readOnce(markup))
    .split("\n")
    .map((line) => line.trim().replace(/\s+/g, " "))
    .filter(Boolean)
    .join("\n")
    .slice(0, max)
    .toWellFormed();
