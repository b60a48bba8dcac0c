/**
 * Takes personal details and credentials out of what a model vendor sees, and puts them back into the answer.
 * Each value gets a name of its own, so that a model can still tell one address from another.
 */

export type RedactionMode = "strict" | "balanced" | "off";

interface Rule {
  readonly label: string;
  readonly pattern: RegExp;
  /** A credential, which nobody needs to find again in an old conversation. */
  readonly secret?: boolean;
  /** Only in strict mode. */
  readonly strict?: boolean;
  readonly accepts?: (match: string) => boolean;
}

const digitsOf = (text: string) => text.replace(/\D/g, "");

function passesLuhn(text: string): boolean {
  const digits = [...digitsOf(text)].reverse().map(Number);
  const sum = digits.reduce((total, digit, at) => {
    const counted = at % 2 === 0 ? digit : digit * 2 > 9 ? digit * 2 - 9 : digit * 2;
    return total + counted;
  }, 0);
  return digits.length >= 13 && sum % 10 === 0;
}

/** In order of precedence: of two that overlap, the earlier one in the text wins, then the earlier one here. */
const RULES: readonly Rule[] = [
  {
    label: "Private key",
    secret: true,
    pattern: /-----BEGIN [A-Z ]*PRIVATE KEY[A-Z ]*-----[\s\S]*?-----END [A-Z ]*PRIVATE KEY[A-Z ]*-----/g,
  },
  {
    label: "API key",
    secret: true,
    pattern: /\b(?:sk|pk|rk|gh[pousr]|xox[abprs]|AKIA|ASIA|AIza)[-_]?[A-Za-z0-9_-]{16,}/g,
  },
  { label: "Token", secret: true, pattern: /\beyJ[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}/g },
  {
    label: "Password",
    secret: true,
    pattern: /(?<=\b(?:password|passwd|pwd|passcode|secret)\b\s{0,3}(?:is|[:=])\s{0,3}["']?)[^\s"',;]{6,}/gi,
  },
  { label: "Email", pattern: /\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,8}\b/g },
  { label: "Card number", pattern: /\b\d(?:[ -]?\d){12,18}\b/g, accepts: passesLuhn },
  { label: "Account number", pattern: /\b[A-Z]{2}\d{2}(?: ?[A-Z0-9]{4}){2,7}(?: ?[A-Z0-9]{1,4})?\b/g },
  { label: "Social security number", pattern: /\b(?!000|666|9\d\d)\d{3}[- ](?!00)\d{2}[- ](?!0000)\d{4}\b/g },
  {
    label: "Phone",
    pattern: /(?<![\w.])\+?\(?\d{1,4}\)?(?:[ ./-]\(?\d{2,8}\)?){2,5}(?![\w.])/g,
    accepts: (match) =>
      digitsOf(match).length >= 9 && digitsOf(match).length <= 15 && !/^\d{4}-\d{2}-\d{2}\b/.test(match),
  },
  { label: "IP address", strict: true, pattern: /\b(?:\d{1,3}\.){3}\d{1,3}\b/g },
  { label: "Date", strict: true, pattern: /\b(?:\d{4}-\d{2}-\d{2}|\d{1,2}[./]\d{1,2}[./]\d{4})\b/g },
  {
    label: "Name",
    strict: true,
    pattern:
      /(?<=\b(?:[Mm]y name is|I am|I'm|Mr\.?|Mrs\.?|Ms\.?|Dr\.?|Dear|Hi|Hello)\s)\p{Lu}\p{Ll}+(?:[ -]\p{Lu}\p{Ll}+){0,2}/gu,
  },
  { label: "Number", strict: true, pattern: /\b\d{7,}\b/g },
];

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
  const applies: Record<typeof mode, (rule: Rule) => boolean> = {
    strict: () => true,
    balanced: ({ strict }) => !strict,
    secrets: ({ secret }) => secret === true,
    off: () => false,
  };
  const rules = RULES.filter(applies[mode]);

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
      const matches = rules
        .flatMap(({ label, pattern, accepts = () => true }) =>
          [...text.matchAll(pattern)]
            .filter(([value]) => accepts(value))
            .map((match) => ({ label, value: match[0], start: match.index })),
        )
        .sort((a, b) => a.start - b.start);
      let hidden = "";
      let end = 0;
      for (const { label, value, start } of matches) {
        if (start < end) continue;
        hidden += text.slice(end, start) + tokenFor(label, value);
        end = start + value.length;
      }
      return hidden + text.slice(end);
    },
    reveal: (text) => text.replace(/\[[A-Z_]+_\d+\]/g, (token) => byToken.get(token) ?? token),
    get found() {
      return [...byValue.values()];
    },
  };
}
