/**
 * Keys without a form of their own, by the name in front of them: API_KEY=…, "token": "…", ?api_key=…, Cookie: sessionid=….
 * Chance gives a key few kinds of digits, or none at all, so nothing is asked of its disorder. What isn't a key there is
 * code that fetches one, the name of another thing, or a sentence.
 */
import { listMatches } from "../listMatches.ts";
import { isRealKey } from "./keyForms.ts";

const KEY_OF =
  "api|auth|access|secret|private|signing|encryption|master|service|client|app|account|subscription|license|admin|deploy|webhook|shared";
const NAME = String.raw`(?<name>passw(?:or)?d|passphrase|pwd|secret|token|bearer|authorization|credentials?|sess(?:ion)?(?:[_-]?id)?|\bsid|\btotp|appid|(?:${KEY_OF})[ _-]?key|[_-]KEY|[?&]key)`;
/** For what, or since when, there is one more: DB_PASSWORD_OLD. */
export const STAGES = "prod(?:uction)?|staging|dev|test|live|old|new|primary|secondary";
/** SECRET_KEY_BASE, API_KEY_2. */
const ENDING = String.raw`(?:[_-](?:base|value|key|${STAGES}|v?\d{1,2})|\d{1,2})?`;
/** Quotes, signs and brackets, around them a type or the kind of an authorization. */
const SIGNS = "[\\s\"'`:=>\\\\|*,]";
const BETWEEN = String.raw`(?:["']\])?(?:[ \t]{0,3}!(?==))?${SIGNS}{1,12}(?:(?:is|ist|est|es|str|string|bearer|token|apikey|(?:[a-z]{1,12}-){1,2}key)${SIGNS}{1,8})?`;
const NAMED_VALUE = new RegExp(
  String.raw`${NAME}${ENDING}(?<between>${BETWEEN})(?<value>[\w+/=~!@#$%^*?.-](?:[\w+/=~!@#$%^*?.-]|:(?!\/\/)){7,})`,
  "dgi",
);

/** Neighbours that hardly any word has, in any language with Latin letters. */
const UNUSUAL =
  /b[ckmpqvxz]|c[bdfgjmpqvwx]|d[bfqx]|f[^abefilorstuy]|g[bcfpqvwxz]|h[bfghpqxz]|i[w]|j[^adeiklmnostu]|k[bcfghmpqwxz]|l[qrwxz]|m[cfghjkqvwxz]|n[pwx]|o[q]|p[bcdfgjkqvwxz]|q[^eu]|r[qx]|s[fgx]|t[dfqx]|u[q]|v[bcfghjkmpqvwx]|w[^aehinorsuy]|x[^aceioptuy]|y[fqwx]|z[fqsx]/i;
const PARTS = /[A-Z]?[a-z]+|[A-Z]+(?![a-z])|\d+(?:\.\d+)*/g;

const SHORT_WORD = /^(?:an?|as|at|by|id|in|is|my|no|of|on|or|to|up|v)$/i;

/** Whether a value is made of words, as names in code and labels are. Chance gives a key short ones at most. */
export function isWordy(value: string): boolean {
  const parts = value.match(PARTS) ?? [];
  const letters = parts.filter((part) => !/\d/.test(part));
  const length = letters.join("").length;
  const isWord = (part: string) =>
    part.length > 2
      ? /[aeiouy]/i.test(part) && !UNUSUAL.test(part) && (!/^[A-Z]{1,4}$/.test(part) || !/[a-z]/.test(value))
      : SHORT_WORD.test(part);
  return (
    parts.length - letters.length <= 1 &&
    length >= 0.7 * value.length &&
    letters.filter(isWord).join("").length >= 0.85 * length
  );
}

/** No word of a language with Latin letters: a long password may do without digits. */
export const isLongAndRandom = (value: string): boolean =>
  /^[!-~]{10,}$/.test(value) && !isWordy(value) && !LABEL.test(value);

/** A name in code, with its parts: `settings.accountKey`. */
const IDENTIFIER = /^[A-Za-z_$][\w$]*(?:[.?!]+[A-Za-z_$][\w$]*)*[.?!]*$/;
/** `session: ClientHttp2Session` */
const OF_ITS_KIND = /session|token|secret|credential|password|apikey|accesskey/i;
/** What speaks of a key is a label, and what documentation writes stands for the reader's own key. */
const LABEL =
  /(?:^|[^a-z])(?:pass(?:word|phrase)?|secrets?|tokens?|keys?|credentials?|auth|sessions?|your|my|example|missing|invalid|placeholder|changeme|required|expired)(?![a-z])/i;
/** "state-of-the-art" */
const PHRASE = /-(?:of|the|to|in|and|or|a|an|on|out|up|by|for|is|not)-/i;
const WORDS_WITH_HYPHENS = /^[a-z]+(?:-[a-z]+){2,}$/i;
const NO_KEY =
  /^@|^\$(?!\d[a-z])|^(?:process|import|exports|module|window|os|env|this|self|config|settings|secrets|vars|options|props|req|request)[.?!]|^%(?![\da-f]{2})|^(.)\1+$|^\d{4}-\d\d-\d\dT|abcdefghij|^(?:required|nullable|sometimes|string)\||\d (?:characters|zeichen)/i;

/** PWD=/home/ada/shop is the folder that a shell is in. */
export const isFolder = (value: string): boolean =>
  /^(?:[A-Z]:\\|~\/|\/(?:home|Users|root|usr|var|tmp|etc|opt|run|srv|mnt)\/)/.test(value);

type Place = "text" | "assigned" | "quoted" | "setting";

/** How a value follows its name. */
function placeOf(text: string, start: number, end: number, name: string, between: string): Place {
  const before = text.slice(Math.max(0, start - 40), start);
  if (/^["'`]?,/.test(between)) return /\(["'`][\w.-]*$/.test(before) ? "quoted" : "text";
  // `connect(token=own_token)` is code.
  if (between === "=" && !/[),]/.test(text.charAt(end))) return "setting";
  if (/["'`]$/.test(between)) return "quoted";
  if (/^bearer$/i.test(name)) return "assigned";
  const isOption = /(?<![\w-])--?[\w-]*$/.test(before) || /^[A-Z_]{5,}$/.test(name);
  return isOption || /[:=>|]| is /.test(between) ? "assigned" : "text";
}

/** A shorter value is more often something else. */
const LONG = 16;

export function isSecret(value: string, place: Place): boolean {
  if (!isRealKey(value) || NO_KEY.test(value) || isFolder(value)) return false;
  const isName = IDENTIFIER.test(value) && place !== "setting";
  const isCode = isName && place !== "quoted";
  if (isCode && OF_ITS_KIND.test(value)) return false;
  const hasDigits = /\d/.test(value.replace(/(?<![a-z\d])v\d{1,2}(?![a-z\d])/gi, ""));
  const isMixed = hasDigits && /[a-z]/i.test(value);
  if (value.length < LONG) return place !== "text" && isMixed && !isWordy(value) && !isCode;
  if (!isWordy(value)) return place !== "text" || isMixed;
  if (place === "text" || isName) return false;
  if (hasDigits) return true;
  if (LABEL.test(value)) return false;
  return (
    place === "setting" || (WORDS_WITH_HYPHENS.test(value) && (place === "quoted" || !PHRASE.test(value)))
  );
}

const SHORTEST = 8;
/** So much of a value shows what it is. */
const SHOWN = 200;
const QUOTED = /(?=.)[^"'`\s\\]*(?: [^"'`\s\\]+){0,7}(?=["'`\\])/y;
/** In quotes it is all that they hold; otherwise a sentence may end behind it. */
function endOf(text: string, start: number, end: number): number {
  QUOTED.lastIndex = end;
  if (/["'`]/.test(text.charAt(start - 1)) && QUOTED.test(text)) return QUOTED.lastIndex;
  let last = end;
  while (last > start && ".:?!*".includes(text.charAt(last - 1))) last--;
  return last;
}

export function* findNamedSecrets(text: string) {
  for (const { groups = {}, indices, index } of listMatches(text, NAMED_VALUE)) {
    const { name = "", between = "" } = groups;
    const [start = 0, valueEnd = 0] = indices?.groups?.value ?? [];
    const end = endOf(text, start, valueEnd);
    // What is called is a function of that name.
    if (end <= valueEnd && /[([{]/.test(text.charAt(valueEnd))) continue;
    // Short passwords have detectors of their own.
    if (end - start < (/^p/i.test(name) ? LONG : SHORTEST)) continue;
    const value = text.slice(start, Math.min(end, start + SHOWN));
    const place = placeOf(text, index, valueEnd, name, between);
    // "Key" alone names many other things, and an "appid" may be an app's name.
    const isLoose = /^[_?&-]key$/i.test(name) && place !== "setting";
    const isKey =
      (!isLoose || /[a-z\d]{16}/i.test(value)) &&
      isSecret(value, isLoose || /^appid$/i.test(name) ? "text" : place);
    if (isKey) yield [start, end] as const;
  }
}
