/**
 * Lists that people keep of their passwords: a heading that says so, and below it a line for each account, as "Netflix: Minka2019".
 * There the value of each line is one, if most of them look like passwords.
 */
import { listMatches } from "../listMatches.ts";
import { isSecretWord } from "./formPasswords.ts";
import { isPasswordInList } from "./notedPasswords.ts";
import { anyOf, BEGINS, DOOR_CODES } from "./noteWords.ts";

/** In the plural, where a language has one: below "Password", a form may have other fields. */
const NAMES = anyOf(
  `passwords|passcodes|password list|passwörter|kennwörter|passwortliste|zugangsdaten|mots de passe|contraseñas|contrasenyes|senhas|palavras-passe|elenco password|le password|mie password|wachtwoorden
  lösenord|adgangskoder|kodeord|passord|salasanat|salasanoja|salasanani|paroolid|hasła|hesla|heslá|gesla|lozinke|zaporke|jelszavak|jelszavaim|şifreler|şifrelerim|parolalar|parole|slaptažodžiai|fjalëkalimet|mật khẩu|kata sandi
  пароли|паролі|пароле|лозинке|құпиясөздер|κωδικοί|συνθηματικά|كلمات المرور|كلمات مرور|كلمات السر|كلمات سر|رمزهای عبور|گذرواژه‌ها|סיסמאות|ססמאות|پاس ورڈ|पासवर्ड|পাসওয়ার্ড|கடவுச்சொற்கள்|비밀번호|패스워드|パスワード|密码|密碼|口令|รหัสผ่าน`,
);
/** Below these stand passwords, but also names and money: nothing there is hidden for good, and a file of that name is a budget. */
const ACCOUNTS = anyOf(
  `my accounts|my logins|meine konten|meine zugänge|meine logins|mes comptes|mes identifiants|mis cuentas|minhas contas|meus logins|i miei account|mijn accounts|moje konta|moje loginy
   мои аккаунты|мои логины|οι λογαριασμοί μου|내 계정|계정 목록|アカウント一覧|我的账号|我的帳號|حساباتي`,
);
const IS_OF_ACCOUNTS = new RegExp(`^(?:${ACCOUNTS})`, "iu");
/** Below these a door's name stands before its code, and nothing else: "Heron 1183". */
const IS_OF_DOORS = new RegExp(`^(?:${DOOR_CODES})`, "iu");
/** In a file's name one of them is enough, also for many. */
const FILE_NAMES = anyOf(
  "password|passwort|kennwort|mot de passe|contraseña|senha|wachtwoord|hasło|heslo|jelszó|şifre|пароль",
  // A table of logins mostly counts them.
  String.raw`api[ _-]?keys?|(?:logins|zugänge)(?![^\n/]{0,40}\.[ct]sv)`,
);
/** Of the heading, behind its name. */
const WORD_SIGN = String.raw`[^\n\d.:;=?!|,"'{}<>、。।？]`;
const HEADING = new RegExp(
  // An answer stands below its question, too: "What are the door codes of Heron and Otter?"
  String.raw`(?:(?:${NAMES}|${ACCOUNTS})${WORD_SIGN}{0,30}|(?:${DOOR_CODES})${WORD_SIGN}{0,60}\??)(?:20\d\d)?[:*_]{0,3}[ \t]*\r?\n`,
  "giu",
);
/** What stands before the name in its line, such as "My" or "#". */
const BEFORE = /\n[^\n\d.:;=?!|,"'(){}<>、。।？]{0,30}$/;
/** What may stand there if a colon ends the line: "Can you sort these? My passwords:" */
const SENTENCE_BEFORE = /\n[^\n:=|{}<>]{0,120}$/;
const ENDS_WITH_COLON = /:[*_]{0,3}\s*$/;
/**
 * The name of a file that says what it holds. In it nobody writes "password" in front of each. Behind it stands what an agent's
 * tools put between a file's path and its text, as it is read out of their JSON.
 */
const FILE = new RegExp(
  String.raw`${BEGINS}(?:${NAMES}|${FILE_NAMES}|${DOOR_CODES})[^\n/]{0,40}\.(?:txt|md|markdown|csv|tsv|rtf|pdf)(?<mark> ---|:|\n,\ncontent\n:)?[ \t]*\r?\n`,
  "giu",
);
export const isPasswordFile = (name: string): boolean => `${name}\n`.search(FILE) >= 0;
/** How the window and the chats show a file above its text. A patch has its name in such a line too, without an end. */
const SHOWN: readonly (readonly [begin: string, mark: string | undefined])[] = [
  ["--- ", " ---"],
  ["Present text of ", ":"],
  ["Name: ", undefined],
  ["", "\n,\ncontent\n:"],
];
/** Where the file ends, and the next one or an earlier chat begins, whose figures are no passwords. */
const OTHER_TEXT = /^(?:--- .* ---\s*$|<\/[\w-]+>|From the earlier conversation “)/;
/** What opens a line: a sign or a number, and the account. */
const ACCOUNT = /^[ \t]*(?:(?:[-*•+]|\d{1,3}[.)])[ \t]+)?[*_]{0,2}[^\s:=|]{1,40}(?:[ \t]*[:=|])?/u;
const WORD = /[^\s"'`„“”|]{4,64}/g;
/** One word behind a sign, which may be a plain one. */
const ONLY_WORD = /[:=|–—→-][ \t]{1,8}(?<value>[^\s:=|]{4,64})[ \t\r]*$/du;
/** "Garage 2580", but no year. Beside passwords, it opens something, too. */
const ONLY_CODE = /(?:^|[ \t])(?<value>(?!(?:19|20)\d\d(?!\d))\d{4,8})[ \t\r]*$/d;
/** In a list of doors: "Front door: 4471#", "padlock 3-1-7-4 (back 2295)". A year only where nothing but the code can stand. */
const DOOR_CODE =
  /(?<![\p{L}\d./+-]|\d[ ,-]|\p{Sc}[ \t]?)(?:(?!(?:19|20)\d\d(?!\d))\d{4,8}|(?<=[:=|;][ \t]{0,3})\d{4}|\d(?:-\d){3,7})(?![\p{L}\d]|[.,:/-]\d|[ \t]?(?:\p{Sc}|eur|usd|gbp))/giu;
/** Below the comment "Make a room code": a number there is part of a program. */
const IN_CODE =
  /[;{}][ \t\r]*$|[\p{L}\d]\(|^[ \t]*(?:(?:const|let|var|return|if|def)[ \t]|[A-Z\d_]{3,}[ \t]?=)/u;
const SIGN = /[:=|–—→]|\S[ \t]+-[ \t]/;
const REACH = 121;
/** "500g", "3,50€" */
const AMOUNT = /^[\d.,]+(?:\p{L}{0,5}|\p{Sc})$/u;
/** Without blanks, a sentence or a date is one word: "请在24小时内点击链接", and not "向日葵2024". */
const UNSPACED = /^(?!\D{2,12}\d{2,8}$).*[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}]/u;
const LONGEST_LINE = 120;
const SENTENCE = /^(?:\S+\s+){5,}\S*\p{L}[.!?]\s*$/u;
const MOST_OTHERS = 3;

/**
 * "Netflix;gans4Teich", "Heron,1183,Moreau": hidden as one word, nobody could tell whose password it is. In "Netflix: x;9,k;Q" the
 * signs are its own.
 */
const ROW = /^(?:https?:[^\s;,]*|[^:=|;,]*)([;,])[^;,]*\1|^\p{L}[\p{L} ._-]{2,40}[;,]/u;
const CELL = /[^\s"'`„“”|;,]{4,64}/g;

const isListed = (value: string): boolean =>
  isPasswordInList(value) && !AMOUNT.test(value) && !/[、。，]/.test(value);

type Span = readonly [start: number, end: number];

interface Found {
  readonly passwords: readonly Span[];
  readonly word?: Span | undefined;
  readonly codes: readonly Span[];
}

function findCodes(line: string, isOfDoors: boolean): Span[] {
  if (isOfDoors)
    return Array.from(listMatches(line, DOOR_CODE), ({ 0: code, index }) => [index, index + code.length]);
  const code = ONLY_CODE.exec(line)?.indices?.groups?.value;
  return code ? [code] : [];
}

function findInLine(line: string, isOfDoors: boolean): Found {
  const account = ACCOUNT.exec(line)?.[0] ?? "";
  // A line may hold the password alone.
  const from = account.length < line.trimEnd().length ? account.length : 0;
  const words = listMatches(line.slice(from), ROW.test(line) ? CELL : WORD);
  const passwords = Array.from(words, ({ 0: written, index }): Span => {
    const value = written.replace(/[,;]$/, "");
    return [from + index, from + index + value.length];
  }).filter(([start, end]) => {
    const value = line.slice(start, end);
    return isListed(value) && (from > 0 || !UNSPACED.test(value));
  });
  const { groups, indices } = ONLY_WORD.exec(line) ?? {};
  return {
    passwords,
    codes: findCodes(line, isOfDoors),
    word:
      isSecretWord(groups?.value ?? "") && !/\d/.test(groups?.value ?? "")
        ? indices?.groups?.value
        : undefined,
  };
}

interface ListRules {
  /**
   * Whether numbers count, and plain words also where they are more than the passwords: this serves what stands in the answer
   * again, and no text that is stored for good.
   */
  readonly takesLikely: boolean;
  /** Below "My accounts", most numbers are what lies in them. */
  readonly mayBeMoney?: boolean;
  readonly isOfDoors?: boolean;
  readonly end?: ListEnd;
}

interface ListEnd {
  /** Of the heading. Another one of its level ends the list. */
  readonly level: number;
  /** So far its lines are indented. */
  readonly least: number;
}

/**
 * Up to a heading of another kind, a sentence, or some lines that list nothing. One such line begins another part. Without
 * `listEnd` it is a whole file. Returns where it ends.
 */
function* findInList(
  text: string,
  from: number,
  { takesLikely, mayBeMoney = false, isOfDoors = false, end: listEnd }: ListRules,
): Generator<Span, number> {
  let start = from;
  let [passwords, words, codes]: [Span[], Span[], Span[]] = [[], [], []];
  function* listFound() {
    if ((takesLikely ? 2 : 1) * passwords.length >= words.length) yield* [...passwords, ...words];
    if (isOfDoors || (takesLikely && passwords.length > (mayBeMoney ? codes.length : 0))) yield* codes;
    [passwords, words, codes] = [[], [], []];
  }
  for (let others = 0; start < text.length && (!listEnd || others < MOST_OTHERS); ) {
    const next = text.indexOf("\n", start);
    const end = next < 0 ? text.length : next;
    const line = text.slice(start, Math.min(end, start + LONGEST_LINE));
    if (OTHER_TEXT.test(line)) break;
    const isText = end - start > LONGEST_LINE || SENTENCE.test(line);
    if (listEnd) {
      const { level, least } = listEnd;
      const headingLevel = /^#*/.exec(line)?.[0].length ?? 0;
      const isOutside = line.trim() !== "" && line.search(/[^ \t]/) < least && !SIGN.test(line);
      if (isText || isOutside || (headingLevel > 0 && headingLevel <= level)) break;
    }
    const listsNothing = isText || (isOfDoors && IN_CODE.test(line));
    const found: Found = listsNothing ? { passwords: [], codes: [] } : findInLine(line, isOfDoors);
    const at = start;
    const place = ([first, last]: Span): Span => [at + first, at + last];
    if (found.passwords.length > 0) passwords.push(...found.passwords.map(place));
    else if (found.word) words.push(place(found.word));
    else if (found.codes.length > 0) codes.push(...found.codes.map(place));
    else if (line.trim() && listEnd) {
      yield* listFound();
      others++;
    }
    if (found.passwords.length > 0 || found.word) others = 0;
    start = end + 1;
  }
  yield* listFound();
  return start;
}

function* findInFiles(text: string, takesLikely: boolean) {
  let done = 0;
  for (const { 0: name, index, groups } of listMatches(text, FILE)) {
    if (index < done) continue;
    const lineStart = text.lastIndexOf("\n", index - 1) + 1;
    const isShown = SHOWN.some(([begin, mark]) => groups?.mark === mark && text.startsWith(begin, lineStart));
    const isOfDoors = IS_OF_DOORS.test(name);
    if (isShown && (!isOfDoors || takesLikely))
      done = yield* findInList(text, index + name.length, { takesLikely, isOfDoors });
  }
}

export function* findListedPasswords(text: string, takesLikely = false) {
  yield* findInFiles(text, takesLikely);
  let done = 0;
  for (const { 0: heading, index } of listMatches(text, HEADING)) {
    const start = index + heading.length;
    const before = `${index > REACH ? "" : "\n"}${text.slice(Math.max(0, index - REACH), index)}`;
    const mayBeMoney = IS_OF_ACCOUNTS.test(heading);
    const isOfDoors = IS_OF_DOORS.test(heading);
    const maySay = isOfDoors || ENDS_WITH_COLON.test(heading);
    const isHeading = BEFORE.test(before) || (maySay && SENTENCE_BEFORE.test(before));
    if (start <= done || !isHeading || ((mayBeMoney || isOfDoors) && !takesLikely)) continue;
    const level = /(?<!#)#{1,6}(?=[^\n#]*$)/.exec(before)?.[0].length ?? 6;
    // Another entry of the list in which "Change passwords" is one holds none, unless a sign stands before its value.
    const entry = /\n([ \t]*)[-*•+][ \t]+\S[^\n]*$/.exec(before);
    const end = { level, least: entry ? (entry[1] ?? "").length + 1 : 0 };
    done = yield* findInList(text, start, { takesLikely, mayBeMoney, isOfDoors, end });
  }
}
