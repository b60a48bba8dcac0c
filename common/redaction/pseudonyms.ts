/**
 * Takes personal details and credentials out of what a model vendor sees, and puts them back into the answer.
 * Each value gets a name of its own, so that a model can still tell one address from another.
 */

import type { RedactionMode } from "../vocabulary.ts";
import { DETECTORS, type Detector, SECRETS } from "./detectors.ts";
import { detect } from "./redaction.ts";

const finds = (label: string, pattern: RegExp): Detector => ({
  id: label.toLowerCase().replaceAll(" ", "_"),
  label,
  *find(text) {
    for (const { 0: match, index } of text.matchAll(pattern)) yield [index, index + match.length];
  },
});

/** Too short or too loose to be taken for a secret without its word in front. */
const PASSWORD = finds(
  "Password",
  /(?<=\b(?:password|passwd|pwd|passcode|secret)\b\s{0,3}(?:is|[:=])\s{0,3}["']?)[^\s"',;]{6,}/gi,
);
const ACCOUNT_NUMBER = finds(
  "Account number",
  /\b[A-Z]{2}\d{2}(?: ?[A-Z0-9]{4}){2,7}(?: ?[A-Z0-9]{1,4})?\b/g,
);
const STRICT = [
  finds("IP address", /\b(?:\d{1,3}\.){3}\d{1,3}\b/g),
  finds("Date", /\b(?:\d{4}-\d{2}-\d{2}|\d{1,2}[./]\d{1,2}[./]\d{4})\b/g),
  finds(
    "Name",
    /(?<=\b(?:[Mm]y name is|I am|I'm|Mr\.?|Mrs\.?|Ms\.?|Dr\.?|Dear|Hi|Hello)\s)\p{Lu}\p{Ll}+(?:[ -]\p{Lu}\p{Ll}+){0,2}/gu,
  ),
  finds("Number", /\b\d{7,}\b/g),
];

const BALANCED = [...DETECTORS, [PASSWORD, ACCOUNT_NUMBER]];
const GROUPS: Record<RedactionMode | "secrets", readonly (readonly Detector[])[]> = {
  strict: [...BALANCED, STRICT],
  balanced: BALANCED,
  secrets: [SECRETS, [PASSWORD]],
  off: [],
};

/** What a redaction mode looks for, in the order of precedence. */
export const detectorsOf = (mode: RedactionMode) => GROUPS[mode];

export interface Pseudonym {
  readonly label: string;
  readonly token: string;
  readonly value: string;
}

export interface Pseudonyms {
  hide(text: string): string;
  reveal(text: string): string;
  /** What was hidden, in the order in which it was first met. */
  readonly found: readonly Pseudonym[];
}

/** "secrets" hides credentials alone. */
export function createPseudonyms(mode: RedactionMode | "secrets"): Pseudonyms {
  const byValue = new Map<string, Pseudonym>();
  const byToken = new Map<string, string>();
  const counts = new Map<string, number>();
  function tokenFor(label: string, value: string): string {
    const known = byValue.get(value);
    if (known) return known.token;
    const number = (counts.get(label) ?? 0) + 1;
    counts.set(label, number);
    const token = `[${label.toUpperCase().replaceAll(" ", "_")}_${number}]`;
    byValue.set(value, { label, token, value });
    byToken.set(token, value);
    return token;
  }

  return {
    hide(text) {
      let hidden = "";
      let end = 0;
      for (const found of detect(text, GROUPS[mode])) {
        hidden +=
          text.slice(end, found.start) + tokenFor(found.rule.label, text.slice(found.start, found.end));
        end = found.end;
      }
      return hidden + text.slice(end);
    },
    reveal: (text) => text.replace(/\[[A-Z_]+_\d+\]/g, (token) => byToken.get(token) ?? token),
    get found() {
      return [...byValue.values()];
    },
  };
}
