/** Finds personal data that has a fixed form: e-mail addresses, API keys, phone and social security numbers. */

/** A finding in a text. Offsets are UTF-16 code units, the end exclusive. */
export interface NamedEntity {
  readonly entity_group: string;
  readonly start: number;
  readonly end: number;
  readonly word: string;
}

type Finder = (text: string) => Iterable<[start: number, end: number]>;

const matchesOf = (pattern: RegExp): Finder =>
  function* (text) {
    for (const match of text.matchAll(pattern)) yield [match.index, match.index + match[0].length];
  };

const LOCAL_PART = /[\w.%+-]/;
const DOMAIN = /@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/g;

/** Starts at each at-sign and goes left: a pattern that starts at the left takes seconds on "a.a.a…". */
const findEmails: Finder = function* (text) {
  const isWordAt = (index: number) => /\w/.test(text.charAt(index));
  let previousEnd = 0;
  for (const [at, end] of matchesOf(DOMAIN)(text)) {
    let start = at;
    while (start > previousEnd && LOCAL_PART.test(text.charAt(start - 1))) start--;
    while (start < at && isWordAt(start - 1) === isWordAt(start)) start++;
    if (start === at) continue;
    previousEnd = end;
    yield [start, end];
  }
};

/** Where two findings overlap, the earlier group wins. */
const PII_PATTERNS: Readonly<Record<string, Finder>> = {
  EMAIL: findEmails,
  API_KEY: matchesOf(/\b(?:sk-[\w-]{16,}|ghp_[A-Za-z0-9]{20,}|AIza[\w-]{20,})\b/g),
  PHONE: matchesOf(/(?:\+\d{1,3}[-.\s]?)?\(?\d{3}\)?[-.\s]\d{3}\s*[-.\s]\d{4}\b/g),
  SSN: matchesOf(/\b\d{3}-\d{2}-\d{4}\b/g),
};

/** The findings in text order; none overlaps another. */
export function detectPiiByPattern(text: string): NamedEntity[] {
  const taken = new Uint8Array(text.length);
  const found: NamedEntity[] = [];
  for (const [group, find] of Object.entries(PII_PATTERNS)) {
    for (const [start, end] of find(text)) {
      if (taken.subarray(start, end).includes(1)) continue;
      taken.fill(1, start, end);
      found.push({ entity_group: group, start, end, word: text.slice(start, end) });
    }
  }
  return found.sort((a, b) => a.start - b.start);
}
