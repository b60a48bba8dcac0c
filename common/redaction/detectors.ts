/**
 * What counts as a credential or a personal detail in a text. Every detector's time grows with the length of
 * the text alone, whatever it holds: questions have no upper limit. A new detector holds wherever a text leaves. Only
 * what a policy can name is a list of its own (`service/services/assistant/rules/matchers.ts`), and what the help says
 * (`common/help/articles/what-dw-redacts.md`).
 */
import { listMatches } from "../listMatches.ts";
import { findServiceKeys, isRealKey } from "./keyForms.ts";
import { findListedSecrets } from "./listedSecrets.ts";
import { findNamedSecrets } from "./namedSecrets.ts";
import { findCards, findIbans } from "./numbers.ts";
import { findSeparatedKeys } from "./separatedSecrets.ts";
import { findUnnamedSecrets } from "./unnamedSecrets.ts";

export interface Detector {
  readonly id: string;
  readonly label: string;
  /** Start and end of each find. */
  find(text: string): Iterable<readonly [start: number, end: number]>;
}

function* matches(text: string, pattern: RegExp, accepts: (match: string) => boolean = isRealKey) {
  for (const { 0: match, index } of listMatches(text, pattern))
    if (accepts(match)) yield [index, index + match.length] as const;
}

const byPattern = (
  id: string,
  label: string,
  pattern: RegExp,
  accepts?: (match: string) => boolean,
): Detector => ({ id, label, find: (text) => matches(text, pattern, accepts) });

const WORDS = /[\w-]*/y;

/** Where the letters, digits, underscores and hyphens end that begin here. */
function endOfRun(text: string, start: number): number {
  WORDS.lastIndex = start;
  WORDS.test(text);
  return WORDS.lastIndex;
}

/** Takes each run of characters once: a pattern for the whole would try every start in it up to its end. */
function* findJwts(text: string) {
  for (let at = text.indexOf("eyJ"); at !== -1; at = text.indexOf("eyJ", at)) {
    const header = at;
    const payload = endOfRun(text, header) + 1;
    at = payload;
    if (text[payload - 1] !== ".") continue;
    // The run may have begun before, and only at a boundary does a token begin.
    const start = text.slice(Math.max(0, header - 1), payload - 1).search(/\beyJ[\w-]{10}/);
    const signature = endOfRun(text, payload) + 1;
    if (start === -1 || signature - payload <= 10 || text[signature - 1] !== ".") continue;
    let end = endOfRun(text, signature);
    while (text[end - 1] === "-") end--;
    if (end - signature < 10) continue;
    yield [Math.max(0, header - 1) + start, end] as const;
    at = end;
  }
}

const KEY_MARKER = /-----(BEGIN|END) (?:(?:RSA|EC|DSA|OPENSSH|PGP|ENCRYPTED) )?PRIVATE KEY(?: BLOCK)?-----/g;

/** One line of a key, or a header of an encrypted one, with what source code and quotes put between the lines. */
const KEY_LINE =
  /[\s"'`+,;#*>\\]{0,200}(?:[A-Za-z0-9+/=]{16,}|(?:Proc-Type|DEK-Info|Version|Comment): [^\n]*)/y;
const SHORT_LAST_LINE = /[\s"'`+,\\]{0,200}[A-Za-z0-9+/=]{1,15}(?=["'`]|\r?\n|$)/y;

function endOfKeyLines(text: string, start: number): number {
  let end = start;
  for (KEY_LINE.lastIndex = start; KEY_LINE.test(text); ) end = KEY_LINE.lastIndex;
  SHORT_LAST_LINE.lastIndex = end;
  return end > start && SHORT_LAST_LINE.test(text) ? SHORT_LAST_LINE.lastIndex : end;
}

/** A long line of a key, also with the escapes of JSON or an address, or nothing but a key in short groups. */
const KEY_BODY = /[A-Za-z0-9+/=%\\]{40}|^[A-Za-z0-9+/=\s]{48,}$/;

/** Source code that reads or writes keys has both markers with a few words of its own between them. */
const holdsKey = (text: string, start: number, end: number): boolean =>
  endOfKeyLines(text, start) > start || KEY_BODY.test(text.slice(start, end));

function* findPrivateKeys(text: string) {
  let open: [start: number, end: number][] = [];
  for (const { 0: marker, 1: side, index } of listMatches(text, KEY_MARKER)) {
    if (side === "BEGIN") open.push([index, index + marker.length]);
    else {
      const first = open.find(([, end], at) => holdsKey(text, end, open[at + 1]?.[0] ?? index));
      if (first) yield [first[0], index + marker.length] as const;
      open = [];
    }
  }
  // A key that was cut off has no END marker.
  let done = 0;
  for (const [start, markerEnd] of open) {
    if (start < done) continue;
    done = endOfKeyLines(text, markerEnd);
    if (done > markerEnd) yield [start, done] as const;
  }
}

/** Without its hyphens, only the word before it tells the number from any other. */
const NAMED_SSN =
  /\b(?:SSN|social security(?: number| no\.?)?)(?: is)?["'\s:#=]{1,6}(?!000|666|9)\d{3}(?!00)\d\d(?!0000)\d{4}\b/gi;

/** A figure's decimals are no part of one. */
const SSN = /(?<!\d\.)\b(?!000|666|9)\d{3}[- ](?!00)\d{2}[- ](?!0000)\d{4}\b(?!\.\d)/g;
/** Above a list of people. */
const SSNS = /SSN|social/i;

function* findSocialSecurityNumbers(text: string) {
  yield* leaveOutFigures(text, matches(text, SSN), /^\d{3} \d\d \d{4}$/, SSNS);
  for (const [, end] of matches(text, NAMED_SSN)) yield [end - 9, end] as const;
}

/** Nobody needs to find these again in an old conversation. */
const credentials: Detector[] = [
  byPattern("anthropic_key", "Anthropic API key", /\bsk-ant-(?:api\d+-)?[\w-]{20,}\b/g),
  // Also the form of several other vendors' keys. Lower-case words between hyphens are a name in a style sheet.
  byPattern(
    "openai_key",
    "OpenAI API key",
    /\bsk-(?!ant-)[\w-]{16,}\b/g,
    (key) => isRealKey(key) && !/^sk(?:[-_]{1,2}[a-z]{1,15}){2,}$/.test(key),
  ),
  byPattern("google_api_key", "Google API key", /\b(?:AIza[\w-]{20,}|AQ\.Ab[\w-]{40,})/g),
  byPattern("aws_access_key", "AWS access key ID", /\b(?:AKIA|ASIA|ABIA|ACCA)[A-Z0-9]{16}\b/g),
  byPattern(
    "github_token",
    "GitHub token",
    /\b(?:gh[pour]_[A-Za-z0-9]{20,}|ghs_[\w.-]{20,}|github_pat_[A-Za-z0-9_]{36,})\b/g,
  ),
  byPattern(
    "slack_token",
    "Slack token",
    /\b(?:xox[a-z](?:\.xox[bp])?-[A-Za-z0-9%/+-]{10,}|xapp-\d-[A-Za-z0-9-]{20,}|hooks\.slack\.com\/(?:services|workflows|triggers)\/[A-Za-z0-9/+]{30,80})\b/g,
  ),
  byPattern("stripe_key", "Stripe key", /\b[spr]k_(?:live|test)_[A-Za-z0-9]{20,}\b/g),
  { id: "jwt", label: "JWT", find: findJwts },
  { id: "private_key", label: "Private key", find: findPrivateKeys },
  { id: "service_key", label: "Access key", find: findServiceKeys },
];
const numbers: Detector[] = [
  { id: "credit_card", label: "Credit card", find: findCards },
  { id: "iban", label: "IBAN", find: findIbans },
  { id: "us_ssn", label: "US SSN", find: findSocialSecurityNumbers },
];
const namedSecret: Detector = {
  id: "contextual_secret",
  label: "Contextual secret",
  *find(text) {
    yield* findNamedSecrets(text);
    yield* findSeparatedKeys(text);
    yield* findUnnamedSecrets(text);
    yield* findListedSecrets(text);
  },
};

/**
 * International, then North American, then with the zero that other countries dial first, with dots where Belgium
 * writes them: "045/12.05.23" is a contract and its day. The groups of an account number look like the latter.
 * Turkey also writes a blank or a bracket behind that zero. Russia dials an 8.
 */
const PHONE =
  /(?<![\w.+-]|\b[A-Z]{2}\d\d(?: \w{4}){0,7} )(?:(?:\+|00(?=[1-9]\d{0,2}[ /-]))[1-9](?:[ ./()-]{0,2}\d){8,14}|(?:1[ .-]?)?(?:\(\d{3}\) ?|\d{3}[ .-])\d{3}[ .-]\d{4}|0[1-9]\d{1,3}[ /-](?:[ -]?\d){5,9}|0[1-9](?:[ .-]\d\d){4}|0[1-9]([ -])\d{4}\1\d{4}|06[ -][1-9]\d{7}|0[2349][ ./-]\d{3}([ .])\d\d\2\d\d|0[1-9]\d(?:\d[./]|[./](?![0-3]\d\.[01]\d\.[0-2]))\d\d\.\d\d\.\d\d|\(0[1-9]\d{0,3}\) ?\d(?:[ -]?\d){4,8}|0 ?(?:\([2-5]\d\d\) ?|5\d\d )\d{3} \d\d \d\d|8[ -]?(?:\([3-9]\d\d\)[ -]?|9\d\d[ -])\d{3}-\d\d-\d\d)(?![\w-]|\.\d)/g;

const IN_ONE_ROW = /^\d{3} \d{3} \d{4}$/;
/** "Olive oil", but no full name, and figures with blanks alone between them, none with a zero in front. */
const ROW =
  /^[ \t[(]*(?:[^\s\d]{1,40}[ \t](?:[a-zà-ÿ&][^\s\d]{0,39}[ \t]){0,4})?(?!(?:\d{1,3}[.)] )?(?:\d{3} \d{2,3} \d{4}[ \t\r]*)+$)(?!0\d)-?\d[\d.,]{0,11}(?:e[+-]?\d\d?)?%?(?: (?!0\d)-?\d[\d.,]{0,11}(?:e[+-]?\d\d?)?%?){3,20}[ \t\r\])]*$/;
/** As bookings are noted: a name, how many come, or how old somebody is, and whom to call. */
const PERSON = /^\D*[^\s\d[(][ \t](?:(?:\d\d?|(?:19|20)\d\d) ){1,3}(?:\d{3} \d{2,3} \d{4}[ \t\r]*)+$/;
const ROW_REACH = 200;

/** Between the figures of a table, which stand in more than one line, some look like a number of North America. */
function isInTable(text: string, at: number): boolean {
  const from = Math.max(0, at - ROW_REACH);
  const lines = text.slice(from, at + ROW_REACH).split("\n");
  const own = text.slice(from, at).split("\n").length - 1;
  const line = lines[own] ?? "";
  return (
    ROW.test(line) &&
    [lines[own - 1], lines[own + 1]].some(
      (beside = "") => ROW.test(beside) && !(PERSON.test(line) && PERSON.test(beside)),
    )
  );
}

const divisorOf = (one: number, other: number): number => (other === 0 ? one : divisorOf(other, one % other));
/**
 * "Flour 250 500 1000" for one, two and four tables, "Rice 125 40 5000" for forty guests, "Friday 450 620 1070" with its sum. Of
 * people's numbers, one in a thousand is like that.
 */
function areQuantities(written: string): boolean {
  const [one = 0, two = 0, three = 0] = written.split(" ").map(Number);
  const areAlike = divisorOf(divisorOf(one, two), three) >= 25;
  return !/\b0/.test(written) && (areAlike || one * two === three || one + two === three);
}

const FIGURE = /^[1-9]\d{0,6}$/;
const ROW_BEHIND = /^(?: [1-9]\d{0,6}(?![\w-]|[.,]\d))+/;

/** "128 256 512 1024": each figure is larger than the one before. A short one beside a number can be somebody's age. */
function isInSeries(text: string, start: number, end: number): boolean {
  const line =
    text
      .slice(Math.max(0, start - ROW_REACH), start)
      .split("\n")
      .at(-1) ?? "";
  const words = line.split(" ");
  const isRow = words.pop() === "";
  const before = isRow ? words.slice(words.findLastIndex((word) => !FIGURE.test(word)) + 1) : [];
  const row = ROW_BEHIND.exec(text.slice(end, end + ROW_REACH))?.[0] ?? "";
  const behind = row.split(" ").slice(1);
  const figures = [...before, ...text.slice(start, end).split(" "), ...behind].map(Number);
  const others = [...before, ...behind];
  // One alone can be the room in front of somebody's number.
  const isLong = others.length > 1 && others.some((figure) => figure.length > 2);
  return isLong && figures.every((figure, at) => figure > (figures[at - 1] ?? 0));
}

/** Above a list of people: "Name Age Phone". */
const PHONES = /(?<!\p{L})(?:(?:tele)?phones?|t[ée]l|fax|tel[eé]fonos?|téléphones?)(?!\p{L})/iu;

const CLOCK_TIMES = /^(?:(?:[01]\d|2[0-4])[0-5][05](?:[ -]|$)){3}/;
/** "0600 1400 2200", "02 06 10 14 18": when a medicine is due, or a shift begins. */
function areTimes(written: string): boolean {
  if (CLOCK_TIMES.test(written)) return true;
  if (!/^\d\d(?:[ -]\d\d){4}$/.test(written)) return false;
  const hours = written.split(/[ -]/).map(Number);
  return hours.every((hour, at) => hour <= 24 && hour > (hours[at - 1] ?? 0));
}

/** "532 104.2314", "445.120 1532", "001 12.5 13.4 15.2": nobody writes a phone number with such points. */
const DECIMALS = /^(?:1 )?\d{3}(?:\.\d{3} | \d{3}\.)|\d\.\d+ \d+\.\d/;

/** "0110 1011 1101" is a pupil's homework. */
const BINARY = /^[01]+(?: [01]+)+$/;

/** Without what has the `form` of such a number and is a table's or a series' figure, unless a `heading` names these numbers. */
function* leaveOutFigures(
  text: string,
  found: Iterable<readonly [start: number, end: number]>,
  form: RegExp,
  heading: RegExp,
) {
  let [lastRow, isList] = [-Infinity, false];
  for (const [start, end] of found) {
    const written = text.slice(start, end);
    const isFigure = () => areQuantities(written) || isInTable(text, start) || isInSeries(text, start, end);
    if (form.test(written) && isFigure()) {
      // The rows below one heading are of one kind.
      if (start - lastRow > ROW_REACH)
        isList = heading.test(text.slice(Math.max(0, start - ROW_REACH), start));
      lastRow = start;
      if (!isList) continue;
    }
    yield [start, end] as const;
  }
}

const findPhoneNumbers = (text: string) =>
  leaveOutFigures(
    text,
    matches(
      text,
      PHONE,
      (number) => isRealKey(number) && !DECIMALS.test(number) && !BINARY.test(number) && !areTimes(number),
    ),
    IN_ONE_ROW,
    PHONES,
  );

/** Only alphabets: in a script without spaces, the sentence around an address would count as part of it. */
const LETTERS = String.raw`\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}`;
const DOMAIN = new RegExp(
  String.raw`(?:[${LETTERS}\d-]{1,63}\.){1,8}[${LETTERS}]{2,24}(?![${LETTERS}\d])`,
  "uy",
);
const IN_LOCAL_PART = new RegExp(String.raw`[${LETTERS}\w.+-]`, "u");
/** What follows the "@" in the file name of a picture for dense screens. */
const PICTURE_SCALE = /^\d(?:\.\d+)?x\.(?:png|jpe?g|gif|webp|avif|svg)$/i;

/** Looks around each "@" alone. The account name of a version control server is no person. */
function* findEmailAddresses(text: string) {
  for (let at = text.indexOf("@"), done = 0; at !== -1; at = text.indexOf("@", at + 1)) {
    DOMAIN.lastIndex = at + 1;
    if (!DOMAIN.test(text) || PICTURE_SCALE.test(text.slice(at + 1, DOMAIN.lastIndex))) continue;
    let start = at;
    while (start > done && at - start < 64 && IN_LOCAL_PART.test(text.charAt(start - 1))) start--;
    while (start < at && /[.+-]/.test(text.charAt(start))) start++;
    if (start === at || text.slice(start, at) === "git") continue;
    done = DOMAIN.lastIndex;
    yield [start, done] as const;
  }
}

/** People and how to reach them. */
const contacts: Detector[] = [
  { id: "email_address", label: "Email address", find: findEmailAddresses },
  { id: "phone_number", label: "Phone number", find: findPhoneNumbers },
];

export const SECRETS: readonly Detector[] = [...credentials, namedSecret];

/**
 * In order of precedence: where two finds of one group overlap, the one that starts earlier counts, then the longer
 * one, then the earlier detector. A later group only finds what the groups before it have left.
 */
export const DETECTORS: readonly (readonly Detector[])[] = [
  [...credentials, ...numbers, namedSecret],
  contacts,
];
