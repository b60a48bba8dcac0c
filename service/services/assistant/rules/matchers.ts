/** Where the trigger of a rule matches in a text. */
import { DETECTORS, type Detector, SECRETS } from "#common/redaction/detectors.ts";
import { refuse } from "../../../errors.ts";
import type { Trigger } from "../../artifacts/policy.ts";
import {
  compilePattern,
  createSearch,
  createTimeLimit,
  escapeRegExp,
  type FindSpans,
} from "../../userPatterns.ts";
import { keywordsOf } from "./topics.ts";

const PII_DETECTOR_IDS = {
  email: "email_address",
  phone: "phone_number",
  ssn: "us_ssn",
  credit_card: "credit_card",
};
/** Scripts without blanks have no word boundaries to look for. */
export const WORD = "[\\p{sc=Latin}\\p{sc=Cyrillic}\\p{sc=Greek}\\d]";

/** For all texts of one turn. */
const TIME_LIMIT_MS = 3_000;
export const createMatchingLimit = () =>
  createTimeLimit(TIME_LIMIT_MS, () =>
    refuse(422, "policy_timeout", "This text took too long to check against your rules."),
  );

const findOwn = (source: string): FindSpans => createSearch({ source, flags: "gi", isOwn: true });

const byDetectors =
  (detectors: readonly Detector[]): FindSpans =>
  (text) =>
    detectors.flatMap((detector) => [...detector.find(text)]);

const anyOf = (phrases: readonly string[], gap: string) =>
  `(?:${phrases
    .toSorted((a, b) => b.length - a.length)
    .map((phrase) => escapeRegExp(phrase).replace(/\s+/g, gap))
    .join("|")})`;

/** Gaps next to hyphens would match the same characters, which takes exponential time on a line of dashes. */
const mergeGaps = (phrase: string) =>
  phrase.replace(/[\s_-]+/g, (run) => (/\s/.test(run) ? " " : run)).trim();

/** The classes of letters are slow to compile, so they are tested apart. */
const IS_WORD = new RegExp(WORD, "u");

const INVISIBLE = /[\u00ad\u200b-\u200d\u2060\ufeff]/g;
/** A character with all that joins it, such as the accent that file names from macOS hold apart. */
const CLUSTER = /[\s\S][\p{M}\u1160-\u11ff\u00ad\u200b-\u200d\u2060\ufeff]*/gu;

/** The one form in which texts and phrases are compared: accents joined to their letters, nothing invisible. */
export const comparable = (text: string): string => text.normalize("NFC").replace(INVISIBLE, "");

/** Searches the comparable form, and gives the places in the text as it is. */
const inComparableForm =
  (find: FindSpans): FindSpans =>
  (text) => {
    if (comparable(text) === text) return find(text);
    let simple = "";
    const [starts, ends]: number[][] = [[], []];
    for (const { 0: cluster, index } of text.matchAll(CLUSTER)) {
      const part = comparable(cluster);
      for (let count = 0; count < part.length; count++) {
        starts?.push(index);
        ends?.push(index + cluster.length);
      }
      simple += part;
    }
    return [...find(simple)].map(
      ([start, end]) => [starts?.[start] ?? text.length, ends?.[end - 1] ?? text.length] as const,
    );
  };

/** Whole words, also with the usual endings. */
export function findWords(given: readonly string[]): FindSpans {
  const words = given.map(comparable).map(mergeGaps).filter(Boolean);
  if (words.length === 0) return () => [];
  const find = findOwn(`${anyOf(words, "[\\s_-]+")}(?:s|es|ed|d|ing)?`);
  return (text) =>
    [...find(text)].filter(([start, end]) => !IS_WORD.test(text.charAt(start - 1) + text.charAt(end)));
}

/** Undefined for a trigger that does not look at texts. */
export function createMatcher(trigger: Trigger): FindSpans | undefined {
  const find = createPlainMatcher(trigger);
  return find && inComparableForm(find);
}

function createPlainMatcher(trigger: Trigger): FindSpans | undefined {
  switch (trigger.type) {
    case "banned_topics":
      return findWords(trigger.topics.flatMap(keywordsOf));
    case "blocked_phrases": {
      const phrases = trigger.phrases.map(comparable).filter(Boolean);
      if (phrases.length === 0) return () => [];
      // A match runs to the end of its word, so the beginning of a key stands for the whole key.
      return findOwn(`${anyOf(phrases, "\\s+")}[\\w-]*`);
    }
    case "pii_block": {
      const ids = trigger.categories.map((category) => PII_DETECTOR_IDS[category]);
      return byDetectors(DETECTORS.flat().filter(({ id }) => ids.includes(id)));
    }
    case "secret_block":
      return byDetectors(SECRETS);
    case "pattern":
      return compilePattern(trigger.regex.normalize("NFC"));
    default:
      return undefined;
  }
}

/** What a trigger looks for word by word; undefined for one that looks for more. */
export const phrasesOf = (trigger: Trigger): readonly string[] | undefined =>
  trigger.type === "banned_topics"
    ? trigger.topics.flatMap(keywordsOf)
    : trigger.type === "blocked_phrases"
      ? trigger.phrases
      : undefined;

/** Matches that overlap are replaced as one. */
export function replaceMatches(
  text: string,
  spans: readonly (readonly [number, number])[],
  replacement: string,
): string {
  let [replaced, done] = ["", 0];
  for (const [start, end] of spans.toSorted(([a], [b]) => a - b)) {
    if (start >= done) replaced += text.slice(done, start) + replacement;
    done = Math.max(done, end);
  }
  return replaced + text.slice(done);
}
