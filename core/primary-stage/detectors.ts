/**
 * What counts as a credential or a personal detail in a text. Every detector's time grows with the length of
 * the text alone, whatever it holds: questions have no upper limit.
 */

export interface Detector {
  readonly id: string;
  readonly label: string;
  /** From left to right, start and end of each find. */
  find(text: string): Iterable<readonly [start: number, end: number]>;
}

function* matches(text: string, pattern: RegExp, accepts: (match: string) => boolean = () => true) {
  for (const { 0: match, index } of text.matchAll(pattern))
    if (accepts(match)) yield [index, index + match.length] as const;
}

const byPattern = (
  id: string,
  label: string,
  pattern: RegExp,
  accepts?: (match: string) => boolean,
): Detector => ({ id, label, find: (text) => matches(text, pattern, accepts) });

/** Takes each run of characters once: a pattern for the whole would try every start in it up to its end. */
function* findJwts(text: string) {
  const runs = [...text.matchAll(/[\w-]+/g)];
  const follows = (at: number) => {
    const [before, run] = [runs[at - 1], runs[at]];
    return (
      before !== undefined &&
      run !== undefined &&
      run.index === before.index + before[0].length + 1 &&
      text[run.index - 1] === "."
    );
  };
  for (let at = 0; at + 2 < runs.length; at++) {
    const [header, payload, signature] = [runs[at], runs[at + 1], runs[at + 2]];
    if (!header || !payload || !signature || !follows(at + 1) || !follows(at + 2)) continue;
    const start = header[0].search(/\beyJ[\w-]{10}/);
    const signed = signature[0].replace(/-+$/, "");
    if (start === -1 || payload[0].length < 10 || signed.length < 10) continue;
    yield [header.index + start, signature.index + signed.length] as const;
    at += 2;
  }
}

const KEY_MARKER = /-----(BEGIN|END) (?:(?:RSA|EC|DSA|OPENSSH|PGP|ENCRYPTED) )?PRIVATE KEY(?: BLOCK)?-----/g;

function* findPrivateKeys(text: string) {
  let start: number | undefined;
  for (const { 0: marker, 1: side, index } of text.matchAll(KEY_MARKER)) {
    if (side === "BEGIN") start ??= index;
    else if (start !== undefined) {
      yield [start, index + marker.length] as const;
      start = undefined;
    }
  }
}

export function passesLuhn(text: string): boolean {
  const digits = text.replace(/[\s-]/g, "");
  if (!/^\d{13,19}$/.test(digits)) return false;
  let sum = 0;
  for (let at = 0; at < digits.length; at++) {
    const digit = Number(digits[digits.length - 1 - at]);
    const counted = at % 2 === 0 ? digit : digit * 2;
    sum += counted > 9 ? counted - 9 : counted;
  }
  return sum % 10 === 0;
}

/** Book numbers, times since 1970 and the ids made from them pass the check one time in ten. */
const isOtherNumber = (digits: string) => /^(?:97[89]\d{10}|1(?!\d{14}$)\d+)$/.test(digits);

/**
 * The longest run of digit groups comes first. An expiry date or a security code behind the card makes that
 * one fail, so shorter ones follow.
 */
function* findCards(text: string) {
  const groups = [...text.matchAll(/\b\d+\b/g)].map(({ 0: digits, index }) => ({
    digits,
    start: index,
    end: index + digits.length,
  }));
  const linked = (at: number) => {
    const [before, group] = [groups[at - 1], groups[at]];
    return (
      before !== undefined &&
      group !== undefined &&
      group.start === before.end + 1 &&
      /[ -]/.test(text[before.end] ?? "")
    );
  };
  for (let first = 0; first < groups.length; first++) {
    const opening = groups[first];
    // Cards are written in groups of four and more; a row of small numbers is none.
    if (!opening || (linked(first) && opening.digits.length < 4)) continue;
    const candidates: { last: number; end: number; digits: string }[] = [];
    let digits = "";
    for (let last = first; last === first || linked(last); last++) {
      const group = groups[last];
      if (!group || digits.length + group.digits.length > 19) break;
      digits += group.digits;
      if (digits.length >= 13) candidates.unshift({ last, end: group.end, digits });
    }
    const card = candidates.find((each) => passesLuhn(each.digits) && !isOtherNumber(each.digits));
    if (!card) continue;
    yield [opening.start, card.end] as const;
    first = card.last;
  }
}

export function passesIbanCheck(text: string): boolean {
  const iban = text.replace(/\s/g, "").toUpperCase();
  if (iban.length < 15 || iban.length > 34) return false;
  let remainder = 0;
  for (const character of iban.slice(4) + iban.slice(0, 4)) {
    const value = Number.parseInt(character, 36);
    remainder = (remainder * (value > 9 ? 100 : 10) + value) % 97;
  }
  return remainder === 1;
}

/** Bits for each character, from how often each occurs. */
function entropy(text: string): number {
  const counts = new Map<string, number>();
  for (const character of text) counts.set(character, (counts.get(character) ?? 0) + 1);
  let bits = 0;
  for (const count of counts.values()) bits -= (count / text.length) * Math.log2(count / text.length);
  return bits;
}

const looksSecret = (value: string) => !/^(?:[a-z]+|\d+)$/.test(value) && entropy(value) > 3.5;

const NAMED_VALUE =
  /(?:password|passwd|pwd|secret|token|bearer|(?:api|auth|access)[_-]?key)["'\s:=]+([A-Za-z0-9+/=_-]{16,})/gi;

function* findNamedSecrets(text: string) {
  for (const { 0: match, 1: value = "", index } of text.matchAll(NAMED_VALUE)) {
    const end = index + match.length;
    // What is called is a function of that name.
    if (text[end] !== "(" && looksSecret(value)) yield [end - value.length, end] as const;
  }
}

/** Nobody needs to find these again in an old conversation. */
const credentials: Detector[] = [
  byPattern("anthropic_key", "Anthropic API key", /\bsk-ant-(?:api\d+-)?[\w-]{20,}\b/g),
  byPattern("openai_key", "OpenAI API key", /\bsk-(?!ant-)(?:proj-)?[\w-]{20,}\b/g),
  byPattern("google_api_key", "Google API key", /\bAIza[\w-]{35}(?:\b|(?![\w-]))/g),
  byPattern("aws_access_key", "AWS access key ID", /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g),
  byPattern(
    "github_token",
    "GitHub token",
    /\b(?:gh[pousr]_[A-Za-z0-9]{36,}|github_pat_[A-Za-z0-9_]{36,})\b/g,
  ),
  byPattern("slack_token", "Slack token", /\bxox[abprs]-[A-Za-z0-9-]{10,}\b/g),
  byPattern("stripe_key", "Stripe key", /\b[spr]k_(?:live|test)_[A-Za-z0-9]{20,}\b/g),
  { id: "jwt", label: "JWT", find: findJwts },
  { id: "private_key", label: "Private key", find: findPrivateKeys },
];
const numbers: Detector[] = [
  { id: "credit_card", label: "Credit card", find: findCards },
  byPattern("iban", "IBAN", /\b[A-Z]{2}\d{2}[A-Z0-9]{11,30}\b/g, passesIbanCheck),
  byPattern("us_ssn", "US SSN", /\b(?!000|666|9)\d{3}[- ](?!00)\d{2}[- ](?!0000)\d{4}\b/g),
];
const namedSecret: Detector = {
  id: "contextual_secret",
  label: "Contextual secret",
  find: findNamedSecrets,
};

/**
 * International, then North American, then with the zero that other countries dial first. The groups of an
 * account number look like the latter.
 */
const PHONE =
  /(?<![\w.+-]|\b[A-Z]{2}\d\d(?: \w{4}){0,7} )(?:(?:\+|00(?=[1-9]\d{0,2}[ /-]))[1-9](?:[ ./()-]{0,2}\d){8,14}|(?:\([2-9]\d\d\) ?|[2-9]\d\d[ .-])[2-9]\d\d[ .-]\d{4}|0[1-9]\d{1,3}[ /-](?:[ -]?\d){5,9})(?![\w-]|\.\d)/g;

/** People and how to reach them. The account name of a version control server is neither. */
const contacts: Detector[] = [
  byPattern(
    "email_address",
    "Email address",
    /\b(?!git@)[\w.+-]{1,64}@(?:[A-Za-z0-9-]{1,63}\.){1,8}[A-Za-z]{2,24}\b/g,
  ),
  byPattern("phone_number", "Phone number", PHONE),
];

export const SECRETS: readonly Detector[] = [...credentials, namedSecret];

/**
 * In order of precedence: where two finds of one group overlap, the one that starts earlier counts, then the
 * earlier detector. A later group only finds what the groups before it have left.
 */
export const DETECTORS: readonly (readonly Detector[])[] = [
  [...credentials, ...numbers, namedSecret],
  contacts,
];
