/** Passwords have no shape of their own: they are found by what stands in front of them. */
import { listMatches } from "../listMatches.ts";
import { findPasswordsInAnswers } from "./answeredSecrets.ts";
import type { Detector } from "./detectors.ts";
import { findPasswordsInPlaces, isLabel } from "./formPasswords.ts";
import { findGeneratedPasswords } from "./generatedPasswords.ts";
import { isFolder, isLongAndRandom, STAGES } from "./namedSecrets.ts";
import { findAnsweredPasswords, findLogins, findNotedPasswords } from "./notedPasswords.ts";
import { findPasswordsByForm, isTestResult } from "./noteForms.ts";
import { findListedPasswords } from "./passwordLists.ts";
import { findPassphrases, findPlainPasswords } from "./plainPasswords.ts";
import { findSeparatedPasswords } from "./separatedSecrets.ts";
import { findTurnedPasswords } from "./turnedPasswords.ts";
import { findPasswordsInCommands } from "./unnamedSecrets.ts";
import { findWalletWords } from "./walletWords.ts";

/** In quotes, which a value holds only behind a backslash. Inside JSON text the quotes themselves carry one. */
const QUOTED = [
  String.raw`\\"(?<nested>(?:[^"\\\n]|\\\\(?:\\["\\]|[^"\\\n])){4,200})\\"`,
  String.raw`"(?<escaped>(?:[^"\\\n]|\\[^\n]){4,200})"`,
  String.raw`\\?"(?<double>[^"\n]{4,200}?)\\?"`,
  String.raw`'(?<single>(?:[^'\\\n]|\\[^\n]){4,200})'`,
].join("|");
/** The word may end a longer name, as in DB_PASSWORD, or have a number or a stage behind it. */
const ASSIGNMENT = new RegExp(
  String.raw`(?<name>password|passwd|pwd|passcode|passphrase|pass(?![_-]?\d{1,2}["']?[ \t]{0,3}[:=][ \t]{0,3}\d{0,9}\.\d)|secret(?:[_-]?key)?)(?:[_-](?:${STAGES}|v?\d{1,2})|\d{1,2})?(?:\\?["']|\[\d{0,3}\])?(?<operator>[ \t]{1,3}is\s{1,3}|[ \t]{0,3}(?:=>|:=|[!=]={1,2}|[:=])\s{0,3})(?:${QUOTED}|(?:\\?["'])?(?<bare>[^\s"',;]{6,}))`,
  "dgi",
);
/** A setting of the environment: the whole value is the secret, however short it is and whatever it looks like. */
const ENVIRONMENT_SETTING = new RegExp(
  String.raw`(?:PASSWORD|PASSWD|_PASS|_PWD|SECRET(?:_KEY)?)(?:_(?:${STAGES.toUpperCase()}|V?\d{1,2})|\d{1,2})?=([^\s"'$\\][^\s"\\]{2,199})(?=[ \t]|\\[rn]|\r?\n|["']|$)`,
  "dg",
);
const IN_ADDRESS = /:\/\/[^\s:@/]{0,64}:([^\s/"]{1,200})@/dg;
const BASIC_AUTHORIZATION = /authorization[\\"'\s:=]{1,8}basic\s{1,3}([A-Za-z0-9+/]{8,}={0,2})/dgi;

/** `curl -u admin:…`; other programs take two numbers there, or the name of a group. */
const LOGIN_OPTION = /(?<=\s)(?:-u|--user|--proxy-user)[ =]{0,3}["']?[^\s:"']{1,64}:([^\s"']{1,200})/dg;
const PASSWORD_OPTION = /(?<=\s)-p["']?([^\s"']{3,200})/dg;
/** Both options mean something else to most programs, so theirs must begin the command, which may go on behind "\\". */
const startsWith = (program: string) => new RegExp(String.raw`\b(?:${program})\s(?:[^\n|;]|(?<=\\\r?)\n)*$`);
const CURL = startsWith("curl|wget|https?");
const MYSQL = startsWith(String.raw`mysql\w*|mariadb[\w-]*|sshpass`);
const COMMAND_LENGTH = 400;
/** Two numbers are a user and a group, or two ports. */
const NUMBERS = /^\d*(?::\d+)?$/;

/** A call, an index, a path of names or a variable to be filled in: code that fetches a password, and is none. */
const EXPRESSION =
  /^(?:\$?[A-Za-z_](?:[\w.]|::|->|[?!]\.)*(?:\(|\[)|\(*\$?[A-Za-z_]+(?:(?:\??\.|->)#?[A-Za-z_]\w*)+(?:\)*$|\)+\.[A-Za-z_])|[A-Za-z_][\w.]*\.(?:password|secret)!$|typeof$|`[^`]*\$\{|\$\{|\$[A-Z_]+$|\$_[A-Z]+\[|\$env:|\$\w+->\{|\w+::\$?[A-Za-z_]+\)*$|\$\([a-z-]+(?:\s|$)|:(?:[a-z]\w*\(|[A-Z_]+\b)|[a-z-]+=$|%(?:env\(|[a-z_.]+%$)|\{\{|\{[a-z][\w.]*\}|<\w|\[[A-Z_]+\d*[\]:]|[A-Z]\w*(?:Array|<\w.*>)[):]*$|0x[\da-f]+$|\(\)=>|[:@][a-z_]*(?:password|passwd|pwd|secret)$)/;
/** A variable of PHP or of a query. */
const VARIABLE = /^\$[A-Za-z_]+[)\]}]*$/;
/** `$user->password = $default`: no password stands in code without quotes. */
const IN_CODE = /(?:\$|->)\w{0,40}$/;
/** The parameters of a function: `hasPassword = (user: User) =>`. */
const FUNCTION = /^\((?:\w[^\n]{0,200})?\)[^\n]{0,60}=>/;
const FUNCTION_LENGTH = 300;
/** The name of a variable or a type that says what it holds: `secretKey: CryptoKey`, `password = newPassword`. */
const NAME_IN_CODE =
  /^(?:(?:secret|password|hashed|encrypted)[A-Z][A-Za-z]*|(?=\w*[a-z][A-Z]|[A-Z]{2,}[a-z])[A-Za-z]+(?:Password|Passphrase|Secret|Hash|Value|Input|Bytes|Buffer|Key|String|Field))[):]*$/;
/** `self.password = password`, `password: bytes)`: its own name, or what kind of value it is. */
const OWN_NAME =
  /^(?:\w+_)?(?:password|passwd|passphrase|secret)[!)}\]:]*$|^(?:bytes|none|null|nil|str|self)[):]+$/i;
/** Also a name in code, such as hashed_password. */
const PLAIN_WORD = /^[\p{L}_-]+[.!?:)*`]*$/u;
/** The value in `connect(password=db_password)`. */
const NAMED_ARGUMENT = /(?:^|_)(?:password|secret)$|\)$/;
/** What people and programs say of a password: that it is required, incorrect, stored or a string. */
const REMARK =
  /^(?:\p{L}+(?:ed|ing|ly|able|ible)|required|(?:in)?correct|(?:in)?valid|(?:in)?secure|always|another|command|unknown|missing|hidden|broken|stolen|written|longer|shorter|stronger|weaker|unique|simple|complex|random|similar|different|optional|mandatory|necessary|important|private|public|secret|sensitive|case-sensitive|please|should|cannot|string|number|boolean|object|varchar|buffer|bytes|undefined|default|process)(?![\w-])/iu;
/** `if (password !== "hunter2")` */
const COMPARISON = /[!=]=/;
/** What documentation writes where the reader's own password goes. */
const STAND_IN =
  /^(?:\$\{|\{\{|<|\*{3}|x{3,}|\.{3}|…|your|changeme|example|hashed$|(?:required|nullable|sometimes|string)\|)/i;

/** A place that code fills in: `f"postgres://{user}:{quote(password)}@{host}"`, `mysql -p"$DB_PASSWORD"`. */
const FILLED_IN = /^(?:\{(?:[A-Za-z_][\w.]*(?:\([\w.]*\)|\[[\\"']{0,4}\w+[\\"']{0,4}\])?)?\}|\$[A-Z_]+)$/;

/** "The pass is £72.50", "Family pass: 45€/day", "Victoria's Secret: $49.99" */
const PRICE = /^(?:\p{Sc}\d[\d.]*|\d[\d.]*(?:\p{Sc}|\.\d\d))(?:[/-][\p{L}\p{Sc}\d.]{1,12})?[.!?)]*$/u;
/** "Boarding pass: LH1288". On a ward, the med pass is a round. */
const OTHER_PASS =
  /(?<!\p{L})(?:boarding|bus|train|rail|travel|ski|lift|parking|museum|city|day|week(?:ly)?|month(?:ly)?|annual|season|med(?:ication)?)[ -]$/iu;

/** "compass" and "bypass" only end like a password's name, unlike "dbpass"; "first pass: …" is none either. */
function isPasswordName(text: string, start: number, name: string): boolean {
  const before = text.slice(Math.max(0, start - 12), start);
  return (
    name.toLowerCase() !== "pass" ||
    (!/\p{L}$/u.test(before) && !OTHER_PASS.test(before)) ||
    (name === "Pass" && /[a-z]$/.test(before)) ||
    /(?:db|sql|smtp|ftp|mail|user|admin|root)$/i.test(before)
  );
}

function isSecretWord(text: string, start: number, groups: Record<string, string | undefined>): boolean {
  const { name = "", operator = "", bare = "" } = groups;
  if (REMARK.test(bare)) return false;
  const isShort = name.toLowerCase() === "pass";
  if (isShort && !/[_-]/.test(text.charAt(start - 1))) return false;
  // "The secret is patience."
  return !operator.includes("is") || !/^secret/i.test(name);
}

const VALUES = ["bare", "nested", "escaped", "double", "single"];

function* findAssigned(text: string, takesPlainWords: boolean) {
  for (const { groups = {}, indices, index } of listMatches(text, ASSIGNMENT)) {
    const { name = "", operator, bare } = groups;
    const kind = VALUES.find((one) => groups[one] !== undefined) ?? "bare";
    const [span, value = ""] = [indices?.groups?.[kind], groups[kind]];
    if (!span || EXPRESSION.test(value) || STAND_IN.test(value) || isFolder(value)) continue;
    // `typeof password === "string"`
    if (operator && COMPARISON.test(operator) && (bare || PLAIN_WORD.test(value))) continue;
    // An empty setting above the next one, and what a test says of itself.
    if (operator?.includes("\n") && /^[\w.-]+[:=]/.test(value)) continue;
    if (/\?\s?["']$/.test(text.slice(Math.max(0, index - 3), index))) continue;
    if (bare && (operator !== "=" || bare.endsWith(":") || bare.startsWith(name)) && OWN_NAME.test(bare))
      continue;
    if (
      VARIABLE.test(bare ?? "") &&
      (/pass|pwd|secret/i.test(value) ||
        operator?.includes("=>") ||
        IN_CODE.test(text.slice(Math.max(0, index - 42), index)))
    )
      continue;
    if (bare && (NAME_IN_CODE.test(bare) || FUNCTION.test(text.slice(span[0], span[0] + FUNCTION_LENGTH))))
      continue;
    if (!bare && isLabel(value)) continue;
    if (!isPasswordName(text, index, name) || (name === "PASS" && isTestResult(text, index))) continue;
    if (bare && /^(?:pass|secret)$/i.test(name) && PRICE.test(bare)) continue;
    // In NAME=value, as in a file of settings, even a plain word is the secret.
    const isSetting = operator === "=" && !NAMED_ARGUMENT.test(value);
    if (
      bare &&
      PLAIN_WORD.test(bare) &&
      !isLongAndRandom(bare) &&
      !isSetting &&
      !(takesPlainWords && isSecretWord(text, index, groups))
    )
      continue;
    yield [span[0], bare?.endsWith(".") ? span[1] - 1 : span[1]] as const;
  }
}

function* findCaptured(text: string, pattern: RegExp) {
  for (const { 1: value = "", indices } of listMatches(text, pattern))
    if (indices?.[1] && !STAND_IN.test(value) && !FILLED_IN.test(value)) yield indices[1];
}

function* findOptions(text: string, pattern: RegExp, program: RegExp) {
  for (const [start, end] of findCaptured(text, pattern)) {
    const before = text.slice(Math.max(0, start - COMMAND_LENGTH), start);
    if (!NUMBERS.test(text.slice(start, end)) && program.test(before)) yield [start, end] as const;
  }
}

const password = (find: Detector["find"]): Detector => ({ id: "password", label: "Password", find });
const IN_REQUESTS = [
  password((text) => findCaptured(text, ENVIRONMENT_SETTING)),
  password((text) => findCaptured(text, IN_ADDRESS)),
  password((text) => findCaptured(text, BASIC_AUTHORIZATION)),
  password((text) => findOptions(text, LOGIN_OPTION, CURL)),
  password((text) => findOptions(text, PASSWORD_OPTION, MYSQL)),
  password(findPasswordsInCommands),
  password(findSeparatedPasswords),
  password(findGeneratedPasswords),
];

/** For what is hidden from a vendor and put back afterwards: "my password is swordfish" counts. */
export const LIKELY_PASSWORDS = [
  ...IN_REQUESTS,
  password((text) => findListedPasswords(text, true)),
  password((text) => findAssigned(text, true)),
  password(findNotedPasswords),
  password(findPlainPasswords),
  password(findPassphrases),
  password(findPasswordsInPlaces),
  password(findTurnedPasswords),
  password(findLogins),
  password(findPasswordsByForm),
  password(findWalletWords),
  password(findAnsweredPasswords),
  password(findPasswordsInAnswers),
];

/** For what is stored for good: "The secret is patience." stays as it is. */
export const CERTAIN_PASSWORDS = [
  ...IN_REQUESTS,
  password((text) => findListedPasswords(text)),
  password((text) => findAssigned(text, false)),
  password(findNotedPasswords),
];
