/** Where the trigger of a rule matches in a text. */
import { listMatches } from "#common/listMatches.ts";
import { CERTAIN_SECRETS } from "#common/redaction/certainSecrets.ts";
import { SECRETS } from "#common/redaction/detectors.ts";
import { joinSpans, replaceSpans } from "#common/redaction/pseudonyms.ts";
import { refuse } from "../../../errors.ts";
import type { Trigger } from "../../artifacts/policy.ts";
import {
  compilePattern,
  createSearch,
  createTimeLimit,
  type FindSpans,
  writeLetters,
} from "../../userPatterns.ts";
import { comparable, inAllReadings } from "../../userSearch.ts";
import { keywordsOf } from "./topics.ts";

const PII_DETECTOR_IDS = {
  email: "email_address",
  phone: "phone_number",
  ssn: "us_ssn",
  credit_card: "credit_card",
};
/** Scripts without blanks have no word boundaries to look for. */
const WORD = "[\\p{sc=Latin}\\p{sc=Cyrillic}\\p{sc=Greek}\\d]";

/** For all texts of one turn. */
const TIME_LIMIT_MS = 3_000;
export const createMatchingLimit = (limitMs = TIME_LIMIT_MS) =>
  createTimeLimit(limitMs, () =>
    refuse(422, "policy_timeout", "This text took too long to check against your rules."),
  );

const findOwn = (source: string, flags = "gi") => createSearch({ source, flags, isOwn: true });

const byDetectors = (ids: readonly string[]) =>
  createSearch({ source: ids.join(" "), flags: "", isOfDetectors: true });

/** For answers: what a rule takes out of them is not put back. */
export const findCertainSecrets = byDetectors(CERTAIN_SECRETS.map(({ id }) => id));

/** What words are made of in all scripts that put blanks between them. For patterns with the flag "v". */
export const LETTER =
  "[[\\p{L}\\p{M}\\p{N}]--[\\p{sc=Han}\\p{sc=Hira}\\p{sc=Kana}\\p{sc=Thai}\\p{sc=Laoo}\\p{sc=Khmr}\\p{sc=Mymr}\\p{sc=Tibt}]]";
const IS_LETTER = new RegExp(LETTER, "v");
/** What Korean writes behind a name, and Arabic and Hebrew in front of one, without a blank: "to", "with", "and", "the". */
const KOREAN_PARTICLES =
  "(?:께서|에게서|에게|에서|으로|부터|까지|한테|이나|이랑|은|는|이|가|을|를|에|의|와|과|도|로|만|께|씨|님|아|야|랑)*";
const [ARABIC_PREFIXES, HEBREW_PREFIXES] = ["[وف]?[بلك]?(?:ال)?", "ו?[הבלכמש]?"];

/**
 * A name that German and its neighbours give an "s" for "of": "Mias Heft". Alone, some would find a usual word, such as "this",
 * a French "dans", "sans" or "mais", or somebody else, such as Hans.
 */
const TAKES_S =
  /(?<!\p{L})(?!^(?:Dan|Doe|Han|Jean|Jen|Mai|San|Thi)$)(?=\p{sc=Latin}+$)\p{Lu}\p{Ll}+[^\P{Ll}sßxz]$/u;

/** A phrase means whole words. One that ends in a sign, as the beginnings of keys do, stands for what begins with it. */
function writePhrase(phrase: string): string {
  const written = writeLetters(phrase).replace(/\s+/g, "\\s+");
  const prefixes = /^\p{sc=Arab}/u.test(phrase)
    ? ARABIC_PREFIXES
    : /^\p{sc=Hebr}/u.test(phrase)
      ? HEBREW_PREFIXES
      : "";
  const start = IS_LETTER.test(phrase.slice(0, 1)) ? `(?<!${LETTER})${prefixes}` : "";
  const particles = /\p{sc=Hang}$/u.test(phrase) ? KOREAN_PARTICLES : TAKES_S.test(phrase) ? "s?" : "";
  const end = /[\p{L}\p{M}\p{N}]$/u.test(phrase)
    ? IS_LETTER.test(phrase.slice(-1))
      ? `${particles}(?!${LETTER})`
      : ""
    : "[\\w\\-]*";
  return start + written + end;
}

const anyOf = (words: readonly string[]) =>
  `(?:${words
    .toSorted((a, b) => b.length - a.length)
    .map((word) => writeLetters(word).replace(/\s+/g, "[\\s_-]+"))
    .join("|")})`;

/** Gaps next to hyphens would match the same characters, which takes exponential time on a line of dashes. */
const mergeGaps = (phrase: string) =>
  phrase.replace(/[\s_-]+/g, (run) => (/\s/.test(run) ? " " : run)).trim();

/** The classes of letters are slow to compile, so they are tested apart. */
const IS_WORD = new RegExp(WORD, "u");

/** Whole words, also with the usual endings. */
export function findWords(given: readonly string[]): FindSpans {
  const words = given.map(comparable).map(mergeGaps).filter(Boolean);
  if (words.length === 0) return () => [];
  const find = findOwn(`${anyOf(words)}(?:s|es|ed|d|ing)?`);
  return (text) =>
    [...find(text)].filter(([start, end]) => !IS_WORD.test(text.charAt(start - 1) + text.charAt(end)));
}

/** Undefined for a trigger that does not look at texts. */
export function createMatcher(trigger: Trigger): FindSpans | undefined {
  switch (trigger.type) {
    case "banned_topics":
      return inAllReadings(findWords(trigger.topics.flatMap(keywordsOf)));
    case "blocked_phrases": {
      const phrases = trigger.phrases.map((phrase) => comparable(phrase).trim()).filter(Boolean);
      if (phrases.length === 0) return () => [];
      const longestFirst = phrases.toSorted((a, b) => b.length - a.length);
      return inAllReadings(findOwn(longestFirst.map(writePhrase).join("|"), "giv"));
    }
    case "pii_block": {
      return byDetectors(trigger.categories.map((category) => PII_DETECTOR_IDS[category]));
    }
    case "secret_block":
      return byDetectors(SECRETS.map(({ id }) => id));
    case "pattern":
      return inAllReadings(compilePattern(trigger.regex.normalize("NFC")));
    default:
      return undefined;
  }
}

/** The web app replaces what has a form of its own before it sends a message. These are its placeholders' names. */
const STAND_INS = { email: "EMAIL", phone: "PHONE", ssn: "SSN", credit_card: "CARD" };

/** The placeholders that the web app has put in the place of what the trigger looks for. */
export function findStandIns(trigger: Trigger, text: string): (readonly [start: number, end: number])[] {
  if (trigger.type !== "pii_block") return [];
  const names = trigger.categories.map((category) => STAND_INS[category]);
  return Array.from(listMatches(text, /\[([A-Z]+)_\d{3,}\]/g), ({ 0: token, 1: name = "", index }) =>
    names.includes(name) ? [[index, index + token.length] as const] : [],
  ).flat();
}

/** What a trigger looks for word by word; undefined for one that looks for more. */
export const phrasesOf = (trigger: Trigger): readonly string[] | undefined =>
  trigger.type === "banned_topics"
    ? trigger.topics.flatMap(keywordsOf)
    : trigger.type === "blocked_phrases"
      ? trigger.phrases
      : undefined;

/** A part of a text, and what it is replaced by. */
export interface Replacement {
  readonly start: number;
  readonly end: number;
  readonly by: string;
  /** The whole text is kept back, so nothing may show how it is made. */
  readonly isWhole?: boolean;
}

/** Matches that overlap are replaced as one. */
export function replaceMatches(text: string, replacements: readonly Replacement[]): string {
  const joined = joinSpans(replacements, (first, { end }) => ({ ...first, end }));
  return replaceSpans(
    text,
    joined.map(({ by, ...span }) => ({ ...span, token: by })),
  );
}
