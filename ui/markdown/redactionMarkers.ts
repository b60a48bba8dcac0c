/**
 * "[REDACTED:<type>]" stands where the service removed something. While a text is lexed each marker is replaced by a
 * sentinel of private-use characters, so that markdown syntax can't break it apart.
 */

import { showSigns } from "./keepSigns.ts";

const MARKER = /\[REDACTED:([^\]]+)\]/g;
const SENTINEL = /\uE000(\d+)\uE001/g;

export function maskRedactionMarkers(text: string): { masked: string; types: string[] } {
  // A text that brings its own sentinels could forge a badge.
  const clean = text.replace(/[\uE000\uE001]/g, "");
  // Behind the last bracket no marker closes, and each one that opens there would be followed to the text's end.
  const end = clean.lastIndexOf("]") + 1;
  const types: string[] = [];
  const masked = clean
    .slice(0, end)
    .replace(MARKER, (_, type: string) => `\uE000${types.push(type) - 1}\uE001`);
  return { masked: masked + clean.slice(end), types };
}

/** The text as it was before it was lexed. */
export const unmaskRedactionMarkers = (text: string, types: readonly string[]): string =>
  showSigns(text.replace(SENTINEL, (_, index: string) => `[REDACTED:${types[Number(index)]}]`));

/** The plain pieces of a masked text, with the type of each marker between them. */
export const splitRedactionSentinels = (
  text: string,
  types: readonly string[],
): (string | { type: string })[] =>
  text.split(SENTINEL).map((piece, place) => (place % 2 ? { type: types[Number(piece)] ?? "" } : piece));
