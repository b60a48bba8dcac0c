/**
 * Passwords in the places that programs have for them: a member of JSON, a form's field, a cell of a table, the text behind the
 * picture that lets guests into a wifi. There a plain word is the secret, unless it says of what kind the secret is.
 */
import { listMatches } from "../listMatches.ts";
import { OTHER_NAMES } from "./notedPasswords.ts";
import { anyOf } from "./noteWords.ts";
import { findBehindNames, findInColumns } from "./separatedSecrets.ts";

/** English ones are found by their assignments. */
const FOREIGN_NAMES = anyOf(
  `passwort|kennwort|mot[_ -]?de[_ -]?passe|mdp|contraseña|clave|senha|parola|wachtwoord|hasło|heslo|lösenord|adgangskode|kodeord|passord
   salasana|şifre|jelszó|пароль|κωδικός|סיסמה|كلمة[_ ]المرور|رمز عبور|پاس ورڈ|पासवर्ड|পাসওয়ার্ড|รหัสผ่าน|パスワード|密码|密碼|비밀번호`,
);
const NAMES = `password|passwd|passcode|passphrase|pwd|pw|${FOREIGN_NAMES}`;
/** What forms, types and tables say in the same place. */
const NO_SECRET =
  /^(?:string|number|object|unknown|text|char|varchar|int|integer|bool(?:ean)?|bytes|true|false|null|none|undefined|yes|required|optional|mandatory|weak|medium|strong|hash(?:ed)?|encrypted|plain|hidden|empty|blank|example|same|role|type|value|default|name|user(?:name)?|e-?mail|log-?in|sign|submit|remember|forgot|show|hide|anmelden|connexion|entrar|accedi|inloggen|bcrypt|argon\w*|scrypt|sha\d+|md5|aes|never|always|unknown|missing|expired|changed|forgotten|invalid|valid|wrong|correct|n\/a)(?![\p{L}\d])|[(){}[\]<>$…]|\*{3}/iu;

export const isSecretWord = (value: string): boolean =>
  !NO_SECRET.test(value) && !new RegExp(NAMES, "iu").test(value);

/** What a form or a translation says in a password's place: "Passwort vergessen?" */
const LABEL = new RegExp(
  String.raw`^(?:[\p{L}-]+ ){0,4}(?:password|passcode|passphrase|${FOREIGN_NAMES})(?: [\p{L}-]+){0,3}[?:*…]?$`,
  "iu",
);
/** "The provided password is incorrect.", "Must be at least 12 characters": what a form says in three words or more. */
const MESSAGE = new RegExp(
  String.raw`^(?![^\n]*(?:\d\p{L}|\p{L}\d))(?=[^\n]*(?:password|passcode|passphrase|${FOREIGN_NAMES}|characters|zeichen))\S+ \S+ \S`,
  "iu",
);
export const isLabel = (value: string): boolean => LABEL.test(value) || MESSAGE.test(value);

type Span = readonly [start: number, end: number];

function* findValues(text: string, pattern: RegExp): Generator<Span> {
  for (const { groups, indices } of listMatches(text, pattern)) {
    const span = indices?.groups?.value;
    if (span && isSecretWord(groups?.value ?? "")) yield span;
  }
}

const NETWORKS = `ssid|wi-?fi|wlan|network name|netzwerkname|nom du réseau|nombre de la red|nazwa sieci|имя сети|ネットワーク名|无线名称|無線名稱`;
export const KEYS = `key|schlüssel|clé|clave|chiave|chave|klucz|klíč|kľúč|ključ|sleutel|nyckel|nøgle|nøkkel|avain|anahtar|kulcs|cheie|ключ|κλειδί|キー|密钥|密鑰|키|مفتاح|מפתח|کلید`;

const IN_PLACES: readonly RegExp[] = [
  new RegExp(
    String.raw`["'](?:\w{1,24}[_-])?(?:${FOREIGN_NAMES})["']\s{0,4}:\s{0,4}["'](?<value>[^"'\s]{4,64})["']`,
    "dgiu",
  ),
  /\bWIFI:(?:[^;\n]{0,100};){0,5}?P:"?(?<value>(?:\\.|[^;"\\\n]){4,80})"?;/dg,
  /(?<![A-Z\d_])(?=[A-Z])(?!\w{0,60}?(?:INVALID|WRONG|MISSING|FORGOT|RESET|CHANGE|WEAK|BAD|NO)_)[A-Z\d]{1,30}(?:_[A-Z\d]{1,30}){0,4}_(?:PASSWORD|PASSWD|PASS|PWD):[ \t]{1,4}(?<value>[^\s"'$<{|>&*][^\s"']{3,64})[ \t]*(?=\r?\n|$)/dg,
  // On a router's label, the key stands below the network's name.
  new RegExp(
    String.raw`(?:${NETWORKS})[^\n]{0,60}\n[^\n:]{0,24}?(?:${KEYS})(?:[^\n:]{0,20}[:=][ \t]{0,3}|[ \t]{1,3})(?<value>(?=[^\s\d]{0,60}\d)[^\s=]{8,63})[ \t]*(?:\r?\n|$)`,
    "dgiu",
  ),
  // A form as it is copied from its page: each label and each value has a line.
  new RegExp(
    String.raw`(?:user(?:name| id)?|log-?in|e-?mail(?: address)?|benutzer(?:name)?|identifiant|usuario|utente|gebruikersnaam)[ \t]{0,3}:?[ \t]{0,3}\r?\n[ \t]{0,8}[^\n]{1,80}\n[ \t]{0,8}(?:${NAMES})[ \t]{0,3}:?[ \t]{0,3}\r?\n[ \t]{0,8}(?<value>\S{4,64})[ \t]{0,8}(?:\r?\n|$)`,
    "dgiu",
  ),
  // A row of two cells; with a line of strokes below, it is a table's head.
  new RegExp(
    String.raw`(?<=^|\n)\|?[^|\n]{0,40}(?<!\/)(?:${NAMES}|${OTHER_NAMES})[^|\n]{0,20}\|[ \t]{0,8}(?<value>[^\s|]{4,64})[ \t]{0,8}\|?[ \t]{0,8}(?=\r?\n(?!\|?[ \t]?:?-)|$)`,
    "dgiu",
  ),
];

const INPUT = /<input\b[^>]{1,600}>/gi;
const FOR_PASSWORD = /type=["']?password|(?:name|id)=["']?[\w-]{0,40}(?:passw|pwd)/i;
const FIELD_VALUE = /\svalue=["'](?<value>[^"'<>]{3,64})["']/di;

function* findInFields(text: string): Generator<Span> {
  for (const { 0: tag, index } of listMatches(text, INPUT)) {
    const [start, end] = (FOR_PASSWORD.test(tag) && FIELD_VALUE.exec(tag)?.indices?.groups?.value) || [];
    if (start !== undefined && end !== undefined) yield [index + start, index + end];
  }
}

export function* findPasswordsInPlaces(text: string): Generator<Span> {
  for (const pattern of IN_PLACES) yield* findValues(text, pattern);
  yield* findInFields(text);
  yield* findInColumns(text, isSecretWord);
  yield* findBehindNames(text, "passwords", isSecretWord);
}
