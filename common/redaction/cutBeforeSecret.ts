/** Shortens a text that is redacted later. Redaction knows a key only as a whole, so a cut must not split one. */
import { detectorsOf } from "./pseudonyms.ts";
import { detect } from "./redaction.ts";

/** How far from a cut a private key can begin or end. */
export const LONGEST_SECRET = 16_000;

/** At most `max` characters; a secret or personal detail that lies on the cut is left out whole. */
export function cutBeforeSecret(text: string, max: number): string {
  if (text.length <= max) return text;
  const from = Math.max(0, max - LONGEST_SECRET);
  const split = detect(text.slice(from, max + LONGEST_SECRET), detectorsOf("strict")).find(
    ({ start, end }) => from + start < max && from + end > max,
  );
  const end = split ? from + split.start : max;
  // Vendors refuse half an emoji, and the whole request with it.
  return text.slice(0, /[\ud800-\udbff]/.test(text.charAt(end - 1)) ? end - 1 : end);
}

/**
 * A conversation's title, as a model may have it. Many are the cut beginning of the first question, and nothing would
 * recognise what is left of a detail that lies on the cut.
 */
export const recutTitle = (title: string, question = ""): string =>
  question.length > title.length && question.startsWith(title)
    ? cutBeforeSecret(question, title.length)
    : title;
