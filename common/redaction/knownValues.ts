/**
 * Hides values that were found before, also where nothing around them gives them away. An answer gets its hidden details
 * back and returns with the next question: "It is x7-Qq." holds no word that marks a password.
 */
import { listMatches } from "../listMatches.ts";
import {
  PLACEHOLDER,
  type Pseudonym,
  type PseudonymSpan,
  type Pseudonyms,
  replaceSpans,
} from "./pseudonyms.ts";

const MIN_LENGTH = 6;
/** Only letters that have capitals: Chinese, Japanese, Korean and Thai write on behind a value without a blank. */
const WORD_CHARACTER = /[\p{Lu}\p{Ll}\p{N}_]/u;

/** A plain word, such as a password "postgres", has its meaning everywhere else. */
const isTelling = (value: string) => value.length >= MIN_LENGTH && /[^\p{L}]/u.test(value);

/**
 * A card's PIN or a door's code, where it stands alone. Before a currency, as a part of a figure, as a round one or as a year
 * it is something else.
 */
const CODE =
  /(?<![\p{Lu}\p{Ll}\p{N}_]|\p{N}[.,:/-])(?!(?:19|20)\d\d(?!\d)|\d{2,3}00(?!\d))\p{Nd}{4,5}(?![\p{Lu}\p{Ll}\p{N}_]|[.,:/-]\p{N}|[ \t]?\p{Sc})/gu;

const joins = (one = "", other = "") => WORD_CHARACTER.test(one) && WORD_CHARACTER.test(other);

/** Of the three characters at a place. */
const markOf = (text: string, at: number) =>
  (text.charCodeAt(at) * 961 + text.charCodeAt(at + 1) * 31 + text.charCodeAt(at + 2)) & 0xffff;

export interface KnownValues {
  /** `replacement` is the placeholder when left out. */
  add(found: Pseudonym, replacement?: string): void;
  /** Where the values that were added stand alone in the text, from left to right and without overlaps. */
  find(text: string): readonly Pick<PseudonymSpan, "start" | "end" | "token">[];
  /** Hides them. */
  hide(text: string): string;
}

/**
 * Looks for all of them at once: a list of customers holds tens of thousands. With `takesCodes`, as in a conversation, short
 * codes count too: in a program's files, the same figures are a port or a size.
 */
export function createKnownValues({ takesCodes = false } = {}): KnownValues {
  /** What takes the place of each value. */
  const byValue = new Map<string, string>();
  const codes = new Map<string, string>();
  const tokens = new Set<string>();
  /** The lengths of the values that begin alike, the longest first. */
  const lengths = new Map<string, number[]>();
  const marks = new Uint8Array(0x1_0000);

  function* findMatches(text: string) {
    for (let start = 0; start <= text.length - MIN_LENGTH; start++) {
      if (!marks[markOf(text, start)]) continue;
      const possible = lengths.get(text.slice(start, start + MIN_LENGTH));
      if (!possible || joins(text[start - 1], text[start])) continue;
      for (const length of possible) {
        const end = start + length;
        const token = byValue.get(text.slice(start, end));
        if (token && end <= text.length && !joins(text[end - 1], text[end])) yield { start, end, token };
      }
    }
    if (codes.size === 0) return;
    for (const { 0: code, index } of listMatches(text, CODE)) {
      const token = codes.get(code);
      if (token) yield { start: index, end: index + code.length, token };
    }
  }

  function find(text: string) {
    const matches = byValue.size + codes.size > 0 ? [...findMatches(text)] : [];
    if (matches.length === 0) return [];
    const taken = new Uint8Array(text.length);
    // "PASSWORD_1" is a password of many an example, and also what a placeholder is made of.
    for (const { 0: token, index } of listMatches(text, PLACEHOLDER))
      if (tokens.has(token)) taken.fill(1, index, index + token.length);
    return matches
      .sort((a, b) => b.end - b.start - (a.end - a.start))
      .filter(({ start, end }) => {
        if (taken.subarray(start, end).includes(1)) return false;
        taken.fill(1, start, end);
        return true;
      })
      .sort((a, b) => a.start - b.start);
  }

  return {
    find,
    add({ token, value }, replacement = token) {
      tokens.add(token);
      if (takesCodes && /^\p{Nd}{4,5}$/u.test(value) && !codes.has(value)) codes.set(value, replacement);
      if (!isTelling(value) || byValue.has(value)) return;
      byValue.set(value, replacement);
      marks[markOf(value, 0)] = 1;
      const beginning = value.slice(0, MIN_LENGTH);
      const known = lengths.get(beginning) ?? [];
      if (!known.includes(value.length)) known.push(value.length);
      lengths.set(
        beginning,
        known.sort((a, b) => b - a),
      );
    },

    hide: (text) => replaceSpans(text, find(text)),
  };
}

/** A key often comes as a message of its own, after the one that names it. */
const NAMED_BEFORE = 600;

/** What stood before a message. */
export const textBefore = (texts: readonly string[], at: number): string => {
  let before = "";
  for (let one = at - 1; one >= 0 && before.length < NAMED_BEFORE; one--) before = `${texts[one]}\n${before}`;
  return before.slice(-NAMED_BEFORE);
};

/** What one of the texts gives away is hidden in all of them: an answer repeats the password that its question names. */
export function hideKnown(texts: readonly string[], found: Iterable<Pseudonym>): string[] {
  const known = createKnownValues({ takesCodes: true });
  for (const one of found) known.add(one);
  return texts.map(known.hide);
}

/** Hides what leaves together, in the order in which it was said. */
export function hideTogether(
  texts: readonly string[],
  pseudonyms: Pick<Pseudonyms, "hideBehind" | "found" | "reserve">,
): string[] {
  texts.forEach(pseudonyms.reserve);
  const hidden = texts.map((text, at) => pseudonyms.hideBehind(textBefore(texts, at), text));
  return hideKnown(hidden, pseudonyms.found);
}
