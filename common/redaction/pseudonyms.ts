/**
 * Takes personal details and credentials out of what a model vendor sees, and puts them back into the answer.
 * Each value gets a name of its own, so that a model can still tell one address from another.
 */
import { listMatches } from "../listMatches.ts";
import type { RedactionMode } from "../vocabulary.ts";
import { DETECTORS, type Detector, SECRETS } from "./detectors.ts";
import { CERTAIN_PASSWORDS, LIKELY_PASSWORDS } from "./passwords.ts";
import { ACCESS_CODES, PERSONAL_NUMBERS } from "./personalNumbers.ts";
import { type Detection, detect } from "./redaction.ts";
import { STRICT } from "./strict.ts";
import { replacePlaceholders } from "./writtenPlaceholders.ts";

const [CREDENTIALS_AND_NUMBERS = [], ...CONTACTS] = DETECTORS;
/** Passwords come before contacts: "password@host" in an address would pass for an e-mail address. */
const BALANCED = [CREDENTIALS_AND_NUMBERS, LIKELY_PASSWORDS, ...CONTACTS, PERSONAL_NUMBERS];

/**
 * "secrets" hides credentials alone, and only certain ones: it serves texts that are stored for good. "credentials" also hides
 * likely ones, such as a password that is a plain word: it serves a chat, in whose answer they stand again.
 */
export type PseudonymMode = RedactionMode | "secrets" | "credentials";

const GROUPS: Record<PseudonymMode, readonly (readonly Detector[])[]> = {
  strict: [...BALANCED, STRICT],
  balanced: BALANCED,
  secrets: [SECRETS, CERTAIN_PASSWORDS],
  credentials: [SECRETS, LIKELY_PASSWORDS, ACCESS_CODES],
  off: [],
};

/** What a mode looks for, in the order of precedence. */
export const detectorsOf = (mode: PseudonymMode) => GROUPS[mode];

export interface Pseudonym {
  readonly label: string;
  readonly token: string;
  readonly value: string;
  /** Replaced for good: its token leads back to nothing. */
  readonly isGone?: boolean;
}

/** What one has learnt from the texts so far, for another one that goes on with them. */
export interface PseudonymState {
  readonly found: readonly Pseudonym[];
  readonly reserved: ReadonlySet<string>;
  readonly counts: ReadonlyMap<string, number>;
}

/** One find in a text, in UTF-16 units with the end exclusive. */
export interface PseudonymSpan extends Detection {
  readonly token: string;
}

export interface Pseudonyms {
  /** What `hide` replaces in the text, from left to right and without overlaps. */
  spans(text: string): PseudonymSpan[];
  hide(text: string): string;
  /** The same for a text in which what was said before it may name a secret. */
  hideBehind(before: string, text: string): string;
  /** The placeholder for a value that somebody else has found. */
  nameFor(label: string, value: string): string;
  reveal(text: string): string;
  /** Placeholders that stand in the text already are given to no value: `reveal` would change what the user wrote. */
  reserve(text: string): void;
  /**
   * Goes on from an earlier question that the vendor remembers, with what was hidden in it. Where that is unknown, new
   * details get names that none of it can have had.
   */
  resume(earlier: readonly Pseudonym[] | undefined): void;
  /** Counts what somebody else has replaced for good. */
  countGone(found: Pseudonym): void;
  /** What was hidden, in the order in which it was first met. The list grows. */
  readonly found: readonly Pseudonym[];
  save(): PseudonymState;
  load(state: PseudonymState): void;
}

/** In the form of every placeholder, whoever has made it. */
export const PLACEHOLDER = /\[[A-Z0-9_]{3,50}\]/g;

/** The text with each span replaced by its token. */
export function replaceSpans(
  text: string,
  spans: readonly Pick<PseudonymSpan, "start" | "end" | "token">[],
): string {
  let replaced = "";
  let done = 0;
  for (const { start, end, token } of spans) {
    replaced += text.slice(done, start) + token;
    done = end;
  }
  return replaced + text.slice(done);
}

/** Finds that overlap become one, so that no part of either is left standing. `join` names what is longer than its first one. */
export function joinSpans<Span extends Pick<PseudonymSpan, "start" | "end">>(
  spans: readonly Span[],
  join: (first: Span, next: Span) => Span,
): Span[] {
  const joined: Span[] = [];
  for (const span of spans.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const last = joined.at(-1);
    if (!last || span.start >= last.end) joined.push(span);
    else if (span.end > last.end) joined[joined.length - 1] = join(last, span);
  }
  return joined;
}

/** Searches a text for what a mode hides. */
export type DetectDetails = (mode: PseudonymMode, text: string) => readonly Detection[];

const detectDetails: DetectDetails = (mode, text) => detect(text, GROUPS[mode]);

/** `extraDetectors`, such as those of a privacy pack, find what the mode's own have left. */
export function createPseudonyms(
  mode: PseudonymMode,
  extraDetectors: readonly Detector[] = [],
  search = detectDetails,
): Pseudonyms {
  const found: Pseudonym[] = [];
  const gone = new Set<string>();
  const byValue = new Map<string, Pseudonym>();
  const byToken = new Map<string, string>();
  const counts = new Map<string, number>();
  const reserved = new Set<string>();
  let usedNumbers = 0;
  function keep(one: Pseudonym): void {
    byValue.set(one.value, one);
    byToken.set(one.token, one.value);
    found.push(one);
  }
  function countGone(one: Pseudonym): void {
    if (gone.has(one.value)) return;
    gone.add(one.value);
    found.push({ ...one, isGone: true });
  }
  function nameFor(label: string, value: string): string {
    const known = byValue.get(value);
    if (known) return known.token;
    const words = label.toUpperCase().match(/[A-Z0-9]+/g) ?? ["HIDDEN"];
    const name = words.join("_").slice(0, 40);
    let number = (counts.get(name) ?? usedNumbers) + 1;
    while (reserved.has(`[${name}_${number}]`)) number++;
    counts.set(name, number);
    const token = `[${name}_${number}]`;
    keep({ label, token, value });
    return token;
  }
  function findSpans(text: string, before = ""): PseudonymSpan[] {
    const whole = before + text;
    const known = search(mode, whole);
    const detections = extraDetectors.length > 0 ? detect(whole, [extraDetectors], known) : known;
    const inText = before ? detections.filter(({ end }) => end > before.length) : detections;
    // A text may hold tens of thousands: copying each by a spread would take most of the time.
    return inText.map((found) => {
      const [start, end] = [Math.max(0, found.start - before.length), found.end - before.length];
      return { rule: found.rule, start, end, token: nameFor(found.rule.label, text.slice(start, end)) };
    });
  }

  return {
    spans: (text) => findSpans(text),
    hide: (text) => replaceSpans(text, findSpans(text)),
    hideBehind: (before, text) => replaceSpans(text, findSpans(text, before)),
    nameFor,
    reveal: (text) => replacePlaceholders(text, (token) => byToken.get(token)),
    reserve: (text) => {
      for (const [token] of listMatches(text, PLACEHOLDER)) reserved.add(token);
    },
    resume(earlier) {
      if (!earlier) usedNumbers = 1_000 + Math.floor(Math.random() * 1_000_000);
      for (const one of earlier ?? []) {
        keep(one);
        reserved.add(one.token);
      }
    },
    countGone,
    found,
    save: () => ({ found, reserved, counts }),
    load(state) {
      found.length = 0;
      for (const one of state.found) (one.isGone ? countGone : keep)(one);
      for (const token of state.reserved) reserved.add(token);
      for (const [name, count] of state.counts) counts.set(name, count);
    },
  };
}

/** What may be the start of a placeholder, with the backslashes before it. */
const UNFINISHED =
  /(?<!\\)(?:\\+|\\*\[(?:[A-Z0-9_\\]{0,60}|REDACTED:[\w\\]{0,60})|%(?:5(?:[Bb][A-Z0-9_]{0,60}(?:%5?)?)?)?)$/;

/** Reveals a text that arrives in pieces. What may be the start of a token waits for the next piece. */
export function createStreamRevealer(reveal: Pseudonyms["reveal"], onText: (piece: string) => void) {
  let held = "";
  const release = (length: number) => {
    if (length > 0) onText(reveal(held.slice(0, length)));
    held = held.slice(length);
  };
  return {
    push(piece: string): void {
      held += piece;
      release(UNFINISHED.exec(held)?.index ?? held.length);
    },
    flush: () => release(held.length),
  };
}
