/**
 * Keys and passwords whose name does not stand right before them: the value of a pair, what is taken where the environment
 * has none, a column of a table, "The API key for the weather station is …". A name is looked for first, and a few short
 * patterns are tried behind it, so that the time grows with the text's length alone.
 */
import { listMatches } from "../listMatches.ts";
import { findArrayValues } from "./arrayValues.ts";
import { findDumpedValues } from "./dumpedValues.ts";
import { looksGenerated } from "./generatedPasswords.ts";
import { isRealKey } from "./keyForms.ts";
import { isLongAndRandom, isSecret, isWordy } from "./namedSecrets.ts";
import { NOTED_CHARACTER, OTHER_NAMES } from "./notedPasswords.ts";
import { DOOR_CODES } from "./noteWords.ts";

const KINDS_OF_KEY =
  "api|auth|access|secret|private|signing|encryption|master|service|client|app|account|subscription|licen[cs]e|product|activation|admin|deploy|webhook|shared|functions|maps";
/** As other languages have it. */
const FOREIGN_KEYS =
  "(?:api|zugangs|zugriffs|lizenz)[ -]?(?:schlüssel|schluessel|sleutel|nyckel|nøgle|nøkkel|avain|ключ|kulcs|anahtarı)|(?:clés?|clave|llave|chiave|chave|klucz|klíč|ключ|cheie)(?: d['’e]| di| da)? ?api|apiキー|api ?키|api ?密[钥鑰]";
const NAME = new RegExp(
  String.raw`(?<password>passw(?:or)?d|passphrase|pwd|_pass|\bpsk)|secret|token|credentials?|_salt\b|(?:${KINDS_OF_KEY})[ _-]?keys?|[_-]key\b|(?:recovery|backup)[ _-]codes?|${FOREIGN_KEYS}`,
  "giu",
);

/** What may follow in the name itself, as in `API_KEY_FOR_MAPS`. */
const REST = String.raw`[\w.-]{0,24}\\?["'\x60]?`;
const QUOTED = String.raw`\\?(?<quote>["'\x60])(?<value>[^"'\x60\s]{4,400}?)\\?\k<quote>`;
/** Between the halves of a pair. Another name there begins the next pair. */
const TYPE = String.raw`(?:(?!\b(?:name|key|id|valueFrom)\b)[^<]){0,80}?`;
const PURPOSE = String.raw`[ \t]\([^)\n]{1,40}\)|[ \t](?:for|of|to|from|on|für|der|des|vo[nm]|zu[mr]?|de|du|del?|pour|para|per|do|da|van|voor|till?|för|na|pro|к|для)[ \t][^\n:=|]{1,60}?`;
const IS = String.raw`[ \t]{1,3}(?:is|ist|lautet|est|es|è|é|är|er|jest|je)[ \t:]{1,3}|[ \t\xa0]{0,3}[:=–—-][ \t]{0,3}|[ \t]{0,3}:?[ \t]{0,3}\r?\n\s{0,8}(?:\x60{3}\w{0,10}\s{1,4})?`;

const WAYS = {
  /** `name: API_TOKEN` with `value: …`, also in JSON, in a tag's attributes, and as the default of a variable. */
  pair: String.raw`${REST}[\s,{]${TYPE}\b(?:value|default)\\?["']?\s{0,4}[:=]\s{0,4}\\?["'\x60]?(?<value>[^\s"'\x60<>,;]{4,400})`,
  /** `"db_password": {"value": "…"}`, as in what Terraform remembers. */
  member: String.raw`${REST}\s{0,4}:\s{0,4}\{\s{0,80}\\?["']value\\?["']\s{0,4}:\s{0,4}\\?["'](?<value>[^\s"']{4,400}?)\\?["']`,
  /** `<key>ApiToken</key><string>…`, `<password>…`, `<Key>Password</Key><Value ProtectInMemory="True">…` */
  element: String.raw`${REST}(?:</\w{1,20}>\s{0,20}<\w{1,20}(?:\s[^<>]{1,60})?)?>(?<value>[^\s<>]{4,400})</`,
  /** `env.API_KEY || "…"`, `fetch("API_KEY") { "…" }` */
  fallback: String.raw`${REST}[)\]]{0,2}\s{0,3}(?:\|\||\?[?:]|\bor\b|[:=]>?|\{)\s{0,20}${QUOTED}`,
  /** `getenv("DB_PASSWORD", "…")`; in a list, what stands beside it has a meaning of its own. */
  argument: String.raw`${REST},\s{0,20}(?:default\s{0,2}=\s{0,2})?${QUOTED}`,
  /** `${"$"}{API_KEY:-…}`, and without the stroke in Java's settings */
  shell: String.raw`${REST}(?::-|(?<=\$\{[\w.-]{1,60}):)(?<value>[^\s}]{4,400})\}`,
  /** `API_KEY: &str = "…"`, `api_key = String::from("…")` */
  typed: String.raw`${REST}[^\n"'\x60=;,(){}]{0,40}=\s{0,4}(?:new )?[\w.:]{0,40}\(?${QUOTED}`,
  /** A text of several lines in YAML. */
  block: String.raw`${REST}:[ \t]{0,3}[|>][+-]?[ \t]{0,3}\r?\n\s{1,40}(?<value>\S{4,400})`,
  /** "for the weather station is …", "(production): …", and on a line of its own. */
  sentence: String.raw`[*_\x60]{0,3}(?:${PURPOSE})?[*_\x60]{0,3}(?:${IS})[*_\x60"'“„«]{0,3}(?<value>${NOTED_CHARACTER}{8,400})`,
};
/** To tell where a value stands takes several times as long, and few are hidden. */
const PATTERNS = Object.entries(WAYS).map(([way, source]) => ({
  way,
  pattern: new RegExp(source, "iuy"),
  located: new RegExp(source, "diuy"),
}));

function findSpan(located: RegExp, text: string, from: number) {
  located.lastIndex = from;
  return located.exec(text)?.indices?.groups?.value;
}

/** What documentation writes where the reader's own goes, and what is filled in later. */
export const isStandIn = (value: string): boolean =>
  /^(?:\||\$(?:[({]|[A-Z_]+$|[a-z_]+$)|%(?:[sd(%]|\w+%$)|\{|<|\[|\*{3}|x{3,}|\.{3}|…|your|my[_-]|changeme|example|replace|insert)/i.test(
    value,
  );
/** Code, an address, a path of names, or the name of a method. */
export const isOtherThing = (value: string): boolean =>
  /[(){}[\]]|\w\|\w|^\w+:\/\/|^(?:\/[a-z][a-z\d.-]{0,30}){2,}$|^[a-z_]\w*(?:\.[a-z_]\w*)+$|^(?:sha|md|argon|bcrypt|scrypt|pbkdf|aes|rsa|hs|rs|es|base|utf|latin(?=\d$)|cp(?=\d+$)|oauth|varchar|u?int|float)-?\d{1,4}(?:[a-z]{0,4}\d?$|[^a-z\d])/i.test(
    value,
  );
const HAS_DIGIT_OR_SIGN = /^(?=.*\p{L})(?=.*[\d!@#$%^&*+?])/u;

function isHidden(value: string, isPassword: boolean): boolean {
  if (!isRealKey(value) || isStandIn(value) || isOtherThing(value)) return false;
  if (isPassword) return HAS_DIGIT_OR_SIGN.test(value) || isLongAndRandom(value);
  return value.length >= 8 && isSecret(value, "quoted");
}

/** Here a plain word is a password, too: what else stands there says of what kind one is. */
const HOLDS_WORDS = ["pair", "member", "element", "fallback", "shell", "typed", "argument"];
/** `env("DB_PASSWORD", "…")`; in other calls, a field's name follows another one. */
const BEGINS_SETTING = /(?:\benv|getenv|environ\.get|\bdefine)\(\s{0,4}["'][\w.-]{0,40}$/i;
/** `PASSWORD_LENGTH` and `errors["password"]` name something else, for which a word is the usual value. */
const ENDS_NAME = /^(?:word|wd)?[_-]?\d{0,2}(?![\w.-])/i;
const OF_OTHER_THING =
  /(?:errors?|labels?|icons?|types?|messages?|hints?|placeholders?|titles?|validators?|rules?|field["']?: ?)[.["']{0,3}$/i;

/** `isPlainSecret` also takes words and numbers. */
export function* findBehindNames(
  text: string,
  isFor: "keys" | "passwords",
  isPlainSecret?: (value: string) => boolean,
) {
  for (const { 0: name, index, groups } of listMatches(text, NAME)) {
    const isPassword = groups?.password !== undefined;
    if (isPassword !== (isFor === "passwords")) continue;
    const end = index + name.length;
    const before = text.slice(Math.max(0, index - 60), index);
    if (isPlainSecret && (OF_OTHER_THING.test(before) || !ENDS_NAME.test(text.slice(end, end + 8)))) continue;
    for (const { way, pattern, located } of PATTERNS) {
      pattern.lastIndex = end;
      const value = pattern.exec(text)?.groups?.value;
      // A password in a sentence has a detector of its own.
      if (value === undefined || (way === "sentence" && (isPassword || !/\d/.test(value)))) continue;
      if (isPlainSecret) {
        if (!HOLDS_WORDS.includes(way) || isStandIn(value) || isOtherThing(value)) continue;
        if (way === "argument" && !BEGINS_SETTING.test(before)) continue;
        if (!isPlainSecret(value)) continue;
      } else if (!isHidden(value, isPassword)) continue;
      else if ((way === "argument" || way === "sentence") && isWordy(value)) continue;
      const span = findSpan(located, text, end);
      if (!span) continue;
      yield [span[0], way === "sentence" && /[.:!?]$/.test(value) ? span[1] - 1 : span[1]] as const;
      break;
    }
  }
}

/** `kind: Secret` of a cluster's settings: each entry is one, whatever it is called. The cluster itself writes the data first. */
const CLUSTER_SECRETS = [
  /^(?<indent>[ \t]{0,40})kind: Secret\b(?:(?!\n---)[\s\S]){0,400}?\n\k<indent>(?:data|stringData):[ \t]*(?<entries>(?:\r?\n\k<indent>[ \t]+[^\n]*){1,100})/dgm,
  /^(?<indent>[ \t]{0,40})data:[ \t]*(?<entries>(?:\r?\n\k<indent>[ \t][^\r\n]*){1,100})\r?\n\k<indent>(?:immutable: \w{4,5}\r?\n\k<indent>)?kind: Secret\b/dgm,
  /"data":\s{0,4}\{(?<entries>[^{}]{1,20000})\},\s{0,80}(?:"immutable":\s{0,4}\w{4,5},\s{0,80})?"kind":\s{0,4}"Secret"/dg,
];
const ENTRY = /:[ \t]*["']?(?<value>[^\s"']{4,4000})/dg;

function* findClusterSecrets(text: string) {
  for (const { groups, indices } of CLUSTER_SECRETS.flatMap((pattern) => [...listMatches(text, pattern)])) {
    const [from = 0] = indices?.groups?.entries ?? [];
    for (const entry of listMatches(groups?.entries ?? "", ENTRY)) {
      const [start = 0, end = 0] = entry.indices?.groups?.value ?? [];
      yield [from + start, from + end] as const;
    }
  }
}

const SECRET_COLUMN = new RegExp(
  String.raw`^[\s"'*_]*(?:(?!${DOOR_CODES})(?<kind>\w{1,20})[ _-])?(?:passw(?:or)?d|pwd?|clave|user_pass|(?:ال|ה)?${OTHER_NAMES}|(?<other>secret|token|(?:api|access|secret)[ _-]?key|totp|(?<pin>pin|(?:(?<door>${DOOR_CODES})\p{L}{0,3})|(?<code>codes?|código|codice|kod|kód|код|mã(?: số)?|קוד))))[\s"'*_]*$`,
  "iu",
);
const LONGEST_HEAD = 1_000;
/** Arguments, fields and the names in a list have commas between them, too. */
const CODE = /[{}]|=>|\w\(|["'],\s*$/;

interface Column {
  readonly column: number;
  /** What it holds: a token or a secret that is a plain word is mostly none, and the pins of a chip have names. */
  readonly holds: "passwords" | "keys" | "pins";
  readonly hasOwner: boolean;
}
interface Head {
  readonly sign: string;
  readonly columns: readonly Column[];
  /** Of a file that a program has written: there the whole cell is the secret, and may have blanks. */
  readonly width?: number;
}

/** As a database writes out a table: the rows below have tabs. */
const COPY = /^copy [^()]{1,200}\((?<names>[^()]{1,1000})\) from stdin/i;

/** The columns of a table's or a list's head that hold secrets, and what parts them from the others. */
function readHead(line: string): Head | undefined {
  const copied = COPY.exec(line)?.groups?.names;
  if (copied) return { sign: "\t", columns: findSecretColumns(copied.split(",")) };
  const sign = ["|", "\t", ";", ","].find((one) => line.includes(one));
  if (sign === undefined || line.length > LONGEST_HEAD) return undefined;
  if (sign === "," && CODE.test(line)) return undefined;
  const names = line.split(sign);
  // A list in code has one name and a comma on each line, and so have a call's arguments.
  if (/[,;]/.test(sign) && names.filter((name) => name.trim()).length < 2) return undefined;
  const columns = findSecretColumns(names);
  if (columns.length === 0) return undefined;
  return sign === "|" || names.length < 3 || /[,;] /.test(line)
    ? { sign, columns }
    : { sign, columns, width: names.length };
}

const findSecretColumns = (names: readonly string[]): Column[] =>
  names.flatMap((name, column): Column[] => {
    const { groups: { kind, pin, door, code, other } = {}, 0: found } = SECRET_COLUMN.exec(name) ?? {};
    if (found === undefined) return [];
    const owners = code ? DOOR_COLUMN : OWNER_COLUMN;
    const hasOwner = door !== undefined || names.some((owner, at) => at !== column && owners.test(owner));
    // A guest's "Zip code" stands beside the room, too.
    if (code && (kind || !hasOwner)) return [];
    return [{ column, hasOwner, holds: pin ? "pins" : other ? "keys" : "passwords" }];
  });

/** What quotes hold stays together: "Bank, savings" is one cell. */
function splitCells(line: string, sign: string): string[] {
  const cells: string[] = [];
  let isOpen = false;
  for (const part of line.split(sign)) {
    if (isOpen) cells.push(`${cells.pop()}${sign}${part}`);
    else cells.push(part);
    if (part.split('"').length % 2 === 0) isOpen = !isOpen;
  }
  return isOpen ? line.split(sign) : cells;
}

/** With one of these beside it, a column lists what somebody has, and explains nothing. */
const OWNER_COLUMN =
  /user|log-?in|e-?mail|account|site|service|url|name|wi-?fi|ssid|network|konto|dienst|benutzer|compte|identifiant|usuario|utente|sitio|cuenta|conta|karte|card|app|gebruiker|serwis|strona|služb|tjänst|логин|сайт|сервис|аккаунт|почта|ユーザー|サイト|サービス|アカウント|账号|帳號|用户|网站|網站|아이디|계정|사이트|المستخدم|موقع|حساب|שם|אתר|felhaszn|oldal|utilis|använd|bruge?r|bruker|käyttäj|użytkow|u[žz][ií]vate|kullanıcı|hesap|utilizator|korisni|uporabni|kasutaja|vartotoj|χρήστη|користув|کاربر|उपयोगकर्ता|ผู้ใช้|เว็บ|แอป|บัญชี|người dùng|tài khoản|pengguna|akun/i;

/** Beside one of these, "Code" opens it. Of goods, countries and departments ("phòng ban") it is a number like any other. */
const DOOR_COLUMN =
  /(?<!\p{L})(?:rooms?|doors?|gate|flat|apartment|zimmer|tür|wohnung|chambre|porte|appartement|habitación|puerta|quarto|porta|camera|stanza|kamer|deur|pokój|drzwi|pokoj|dveře|byt|cửa|phòng(?! ban)|דלת|חדר)(?!\p{L})/iu;

/** Between a table's head and its rows, as databases show it, and where rows were left out of a quoted file. */
const RULE = /^(?:[ \t]*[-=+][-=+ \t\r]*|…)$/;

/** Below such a head, up to the first line without the sign. `isPlainSecret` also takes words and short numbers. */
export function* findInColumns(text: string, isPlainSecret?: (value: string) => boolean) {
  let head: Head | undefined;
  const isSecretIn = ({ holds, hasOwner }: Column, value: string) => {
    if (holds === "pins") return isPlainSecret !== undefined && hasOwner && /^\d{4,8}$/.test(value);
    if (holds === "passwords" && looksGenerated(value)) return true;
    return isPlainSecret && hasOwner && holds === "passwords" ? isPlainSecret(value) : isHidden(value, true);
  };
  let start = 0;
  for (const line of text.split("\n")) {
    const cells = head ? splitCells(line, head.sign) : [];
    if (head && cells.length > 1) {
      const isWhole = head.width === cells.length && !cells.some((cell) => cell.startsWith(" "));
      for (const one of head.columns) {
        const cell = cells[one.column] ?? "";
        const value = cell.trim().replace(/^["'`*]+|["'`*]+$/g, "");
        const before = cells.slice(0, one.column).reduce((length, other) => length + other.length + 1, 0);
        const at = start + before + cell.indexOf(value);
        if (value.length >= 4 && (!/\s/.test(value) || isWhole) && isSecretIn(one, value))
          yield [at, at + value.length] as const;
      }
    } else if (!head || !RULE.test(line)) head = readHead(line);
    start += line.length + 1;
  }
  for (const find of [findDumpedValues, findArrayValues])
    for (const { column, value, span } of find(text, findSecretColumns))
      if (isSecretIn(column, value)) yield span;
}

export function* findSeparatedKeys(text: string) {
  yield* findBehindNames(text, "keys");
  yield* findClusterSecrets(text);
}

export function* findSeparatedPasswords(text: string) {
  yield* findBehindNames(text, "passwords");
  yield* findInColumns(text);
}
