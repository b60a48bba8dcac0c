/**
 * Takes personal details and credentials out of what a model vendor sees, and puts them back into the answer.
 * Each value gets a name of its own, so that a model can still tell one address from another.
 */
import type { RedactionMode } from "../vocabulary.ts";
import { DETECTORS, type Detector, SECRETS } from "./detectors.ts";
import { CERTAIN_PASSWORDS, LIKELY_PASSWORDS } from "./passwords.ts";
import { PERSONAL_NUMBERS } from "./personalNumbers.ts";
import { type Detection, detect } from "./redaction.ts";
import { STRICT } from "./strict.ts";

const [CREDENTIALS_AND_NUMBERS = [], ...CONTACTS] = DETECTORS;
/** Passwords come before contacts: "password@host" in an address would pass for an e-mail address. */
const BALANCED = [CREDENTIALS_AND_NUMBERS, LIKELY_PASSWORDS, ...CONTACTS, PERSONAL_NUMBERS];

/** "secrets" hides credentials alone, and only certain ones: it serves texts that are stored for good. */
export type PseudonymMode = RedactionMode | "secrets";

const GROUPS: Record<PseudonymMode, readonly (readonly Detector[])[]> = {
  strict: [...BALANCED, STRICT],
  balanced: BALANCED,
  secrets: [SECRETS, CERTAIN_PASSWORDS],
  off: [],
};

/** What a mode looks for, in the order of precedence. */
export const detectorsOf = (mode: PseudonymMode) => GROUPS[mode];

export interface Pseudonym {
  readonly label: string;
  readonly token: string;
  readonly value: string;
}

/** One find in a text, in UTF-16 units with the end exclusive. */
export interface PseudonymSpan extends Detection {
  readonly token: string;
}

export interface Pseudonyms {
  /** Takes what the mode's own detectors find in a text from whoever has searched it already. */
  know(text: string, detections: readonly Detection[]): void;
  /** What `hide` replaces in the text, from left to right and without overlaps. */
  spans(text: string): PseudonymSpan[];
  hide(text: string): string;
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
  /** What was hidden, in the order in which it was first met. */
  readonly found: readonly Pseudonym[];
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

/** `extraDetectors`, such as those of a privacy pack, find what the mode's own have left. */
export function createPseudonyms(mode: PseudonymMode, extraDetectors: readonly Detector[] = []): Pseudonyms {
  const groups = [...GROUPS[mode], extraDetectors];
  const known = new Map<string, readonly Detection[]>();
  const byValue = new Map<string, Pseudonym>();
  const byToken = new Map<string, string>();
  const counts = new Map<string, number>();
  const reserved = new Set<string>();
  let usedNumbers = 0;
  function nameFor(label: string, value: string): string {
    const known = byValue.get(value);
    if (known) return known.token;
    const words = label.toUpperCase().match(/[A-Z0-9]+/g) ?? ["HIDDEN"];
    const name = words.join("_").slice(0, 40);
    let number = (counts.get(name) ?? usedNumbers) + 1;
    while (reserved.has(`[${name}_${number}]`)) number++;
    counts.set(name, number);
    const token = `[${name}_${number}]`;
    byValue.set(value, { label, token, value });
    byToken.set(token, value);
    return token;
  }
  function spans(text: string): PseudonymSpan[] {
    const found = known.get(text);
    const detections = found ? detect(text, [extraDetectors], found) : detect(text, groups);
    // A text may hold tens of thousands: copying each by a spread would take most of the time.
    return detections.map(({ rule, start, end }) => ({
      rule,
      start,
      end,
      token: nameFor(rule.label, text.slice(start, end)),
    }));
  }

  return {
    know: (text, detections) => void known.set(text, detections),
    spans,
    hide: (text) => replaceSpans(text, spans(text)),
    nameFor,
    reveal: (text) => text.replace(PLACEHOLDER, (token) => byToken.get(token) ?? token),
    reserve: (text) => {
      for (const [token] of text.matchAll(PLACEHOLDER)) reserved.add(token);
    },
    resume(earlier) {
      if (!earlier) usedNumbers = 1_000 + Math.floor(Math.random() * 1_000_000);
      for (const one of earlier ?? []) {
        byValue.set(one.value, one);
        byToken.set(one.token, one.value);
        reserved.add(one.token);
      }
    },
    get found() {
      return [...byValue.values()];
    },
  };
}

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
      release(/\[[A-Z0-9_]{0,50}$/.exec(held)?.index ?? held.length);
    },
    flush: () => release(held.length),
  };
}
