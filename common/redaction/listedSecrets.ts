/**
 * Keys that stand in a list, an array, an object or a table below their name, or some words behind it: `API_KEYS = […]`,
 * "API keys:" with a line for each service. There a value counts by itself: it is long, and chance has mixed it.
 */
import { listMatches } from "../listMatches.ts";
import { isSecret, isWordy } from "./namedSecrets.ts";
import { isOtherThing } from "./separatedSecrets.ts";

/** How far a name reaches, and how much further with each value that is found. "Key" alone has many other meanings. */
const NAMES = [
  {
    reach: 600,
    pattern:
      /secrets?(?![a-z])|tokens?(?![a-z])|credentials?|passwords|(?:api|auth|access|secret|private|signing|encryption|master|service|client|app|account|subscription|licen[cs]e|admin|deploy|webhook|shared|user)[ _-]?keys?(?![a-z])/gi,
  },
  {
    reach: 120,
    // For `\b`, "é" is no letter.
    pattern:
      /(?<![a-z])(?:keys?|cl(?:é|ef)s?|claves?|chiavi?e?|chaves?|jetons?)(?![a-z])|schlüssel|sleutel(?!w)|nyckel(?!o)|nøgle(?!o)|nøkkel(?!o)|klucz(?!ow)|klíč|kľúč|ključ|密[钥鑰]|ключ|キー/gi,
  },
];

/** Also the short keys of older services. What belongs to an address or a file's name is none. */
const CANDIDATE = /(?<![\w+/.@~%#-])[\w+/-]{16,}={0,2}(?![\w@=-]|\.\w)/g;
/** So much of a value shows what it is. */
const SHOWN = 200;

/** Most of these are the number of something, so they count only where a value stands: behind a sign, or in a list. */
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const IN_PLACE = /[:=|,([{][\s"'`*]{0,12}$|\n\s{0,12}(?:[-*•]\s)?["'`*]{0,2}$/;
/** What else is long and random: the state of something, its number, the half of a key that everybody may know. */
const OTHER_NAME =
  /(?:sha\d*|hash|digest|checksum|commit|rev|revision|guid|etag|md5|crc|version|build|integrity|public|public[ _-]?key|finger\w{0,9}|image|ref|resolved|base64|ssh-\w+|nistp\d+)["'`]?[\s:=#,("'`*]{1,6}$/i;
/** "userId", "uuid", "ID"; but Fakturoid, Android, Plaid and SendGrid are services, whose keys people note. */
const ID = /(?:I[Dd]|(?<![a-z][ao]|[Gg]r)id)[Ss]?["'`]?[\s:=#,("'`*]{1,6}$/;
/** Pictures and public keys in base64, and what stands before each key of one kind. */
const OTHER_FORM = /^(?:iVBORw0KGgo|R0lGOD|\/9j\/|UklGR|AAAA[BCE]\w{2}|30[\da-f]{2}(?:020100)?300\d06)/;

/** By chance small letters, large ones and digits change places all the time. A name in code has its numbers behind words. */
export function isMixed(value: string): boolean {
  const parts = value.split(/[_-]+/);
  if (parts.length > 4 && parts.filter((part) => /\d/.test(part)).length < parts.length / 2) return false;
  if (value.match(/[a-z]+/gi)?.every(isWordy)) return false;
  const places = value.match(/[a-z](?=\d)|\d(?=[a-z])/gi) ?? [];
  const runs = value.match(/[a-z]+|[A-Z]+|\d+/g) ?? [];
  if (/^[\da-f]+$/i.test(value)) return places.length >= 2;
  return places.length >= 3 || (places.length > 0 && runs.length >= 0.4 * value.length);
}

function isKey(text: string, start: number, value: string): boolean {
  const before = text.slice(Math.max(0, start - 40), start);
  return (
    (UUID.test(value) ? IN_PLACE.test(before) : isMixed(value)) &&
    !OTHER_FORM.test(value) &&
    !isOtherThing(value) &&
    isSecret(value, "text") &&
    !OTHER_NAME.test(before) &&
    !ID.test(before)
  );
}

export function* findListedSecrets(text: string) {
  const names = NAMES.flatMap(({ reach, pattern }) =>
    Array.from(listMatches(text, pattern), ({ index }) => ({ index, reach })),
  ).sort((a, b) => a.index - b.index);
  let [next, end, reach] = [0, 0, 0];
  for (const { 0: value, index } of listMatches(text, CANDIDATE)) {
    for (let name = names[next]; name && name.index < index; name = names[++next])
      if (name.index + name.reach >= end) [end, reach] = [name.index + name.reach, name.reach];
    if (index >= end || !isKey(text, index, value.slice(0, SHOWN))) continue;
    yield [index, index + value.length] as const;
    end = Math.max(end, index + value.length + reach);
  }
}
