/**
 * Hides values that were found before, also where nothing around them gives them away. An answer gets its hidden details
 * back and returns with the next question: "It is x7-Qq." holds no word that marks a password.
 */
import { PLACEHOLDER, type Pseudonym } from "./pseudonyms.ts";

const MIN_LENGTH = 6;
const WORD_CHARACTER = /[\p{L}\p{N}_]/u;

/** A plain word, such as a password "postgres", has its meaning everywhere else. */
const isTelling = ({ value }: Pseudonym) => value.length >= MIN_LENGTH && /[^\p{L}]/u.test(value);

const joins = (one = "", other = "") => WORD_CHARACTER.test(one) && WORD_CHARACTER.test(other);

function replaceAlone(text: string, { value, token }: Pseudonym): string {
  let replaced = "";
  let done = 0;
  for (let at = text.indexOf(value); at !== -1; at = text.indexOf(value, at + value.length)) {
    const end = at + value.length;
    if (joins(text[at - 1], value[0]) || joins(value.at(-1), text[end])) continue;
    replaced += text.slice(done, at) + token;
    done = end;
  }
  return replaced + text.slice(done);
}

/** "PASSWORD_1" is a password of many an example, and also what a placeholder is made of. */
function* splitAtTokens(text: string, tokens: ReadonlySet<string>): Generator<string> {
  let done = 0;
  for (const { 0: found, index } of text.matchAll(PLACEHOLDER)) {
    if (!tokens.has(found)) continue;
    yield text.slice(done, index);
    yield found;
    done = index + found.length;
  }
  yield text.slice(done);
}

export function hideKnown(text: string, found: readonly Pseudonym[]): string {
  const tokens = new Set(found.map(({ token }) => token));
  const replaceAround = (hidden: string, one: Pseudonym) =>
    Array.from(splitAtTokens(hidden, tokens), (piece) =>
      tokens.has(piece) ? piece : replaceAlone(piece, one),
    ).join("");
  return found
    .filter((one) => isTelling(one) && text.includes(one.value))
    .sort((a, b) => b.value.length - a.value.length)
    .reduce(replaceAround, text);
}
