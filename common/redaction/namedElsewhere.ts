/**
 * Secrets in a passage of a longer text. What leaves is searched passage by passage, and what gives a secret away may stand in
 * one that does not go along: a heading, the head of a table, or the question to which "Use x7-Qq there." was the answer.
 */
import { detectorsOf } from "./pseudonyms.ts";
import { defaultPlaceholder, detect } from "./redaction.ts";

const SHORTEST_SECRET = 4;
/** Searching a conversation of years would hold the question up. */
const SEARCHED = 100_000;

/** Whether a word of the text looks like no word of a language, a date or an amount: only then is the whole worth a search. */
export const mayHoldSecret = (text: string): boolean =>
  text
    .split(/\s+/)
    .some(
      (word) => /\d{5}/.test(word) || (word.length >= 6 && /\d/.test(word) && /[^\d.,:;/%$€£()-]/.test(word)),
    );

/** Hides in `text` what only `whole` gives away. The rest is found when it leaves. */
export function hideNamedElsewhere(text: string, whole: string): string {
  const secrets = detectorsOf("secrets");
  const searched = whole.slice(0, SEARCHED);
  const placeholders = new Map(
    detect(searched, secrets).map(({ rule, start, end }) => [
      searched.slice(start, end),
      defaultPlaceholder(rule.id),
    ]),
  );
  for (const { start, end } of detect(text, secrets)) placeholders.delete(text.slice(start, end));
  return [...placeholders].reduce(
    (hidden, [secret, placeholder]) =>
      secret.length < SHORTEST_SECRET ? hidden : hidden.replaceAll(secret, placeholder),
    text,
  );
}
