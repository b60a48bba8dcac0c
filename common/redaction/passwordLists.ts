/**
 * Lists that people keep of their passwords: a heading that says so, and below it a line for each account, as "Netflix: Minka2019".
 * There the value of each line is one, if most of them look like passwords.
 */
import { listMatches } from "../listMatches.ts";
import { isSecretWord } from "./formPasswords.ts";
import { isPasswordInList } from "./notedPasswords.ts";
import { anyOf } from "./noteWords.ts";

/** In the plural, where a language has one: below "Password", a form may have other fields. */
const NAMES = anyOf(
  `passwords|passcodes|password list|passwörter|kennwörter|passwortliste|zugangsdaten|mots de passe|contraseñas|contrasenyes|senhas|palavras-passe|elenco password|le password|mie password|wachtwoorden
  lösenord|adgangskoder|kodeord|passord|salasanat|salasanoja|salasanani|paroolid|hasła|hesla|heslá|gesla|lozinke|zaporke|jelszavak|jelszavaim|şifreler|şifrelerim|parolalar|parole|slaptažodžiai|fjalëkalimet|mật khẩu|kata sandi
  пароли|паролі|пароле|лозинке|құпиясөздер|κωδικοί|συνθηματικά|كلمات المرور|كلمات مرور|كلمات السر|كلمات سر|رمزهای عبور|گذرواژه‌ها|סיסמאות|ססמאות|پاس ورڈ|पासवर्ड|পাসওয়ার্ড|கடவுச்சொற்கள்|비밀번호|패스워드|パスワード|密码|密碼|口令|รหัสผ่าน`,
);
const HEADING = new RegExp(
  String.raw`(?:${NAMES})[^\n\d.:;=?!|,"'{}<>、。।？]{0,30}(?:20\d\d)?[:*_]{0,3}[ \t]*\r?\n`,
  "giu",
);
/** What stands before the name in its line, such as "My" or "#". */
const BEFORE = /\n[^\n\d.:;=?!|,"'(){}<>、。।？]{0,30}$/;
/** What may stand there if a colon ends the line: "Can you sort these? My passwords:" */
const SENTENCE_BEFORE = /\n[^\n:=|{}<>]{0,120}$/;
const ENDS_WITH_COLON = /:[*_]{0,3}\s*$/;
/** What opens a line: a sign or a number, and the account. */
const ACCOUNT = /^[ \t]*(?:(?:[-*•+]|\d{1,3}[.)])[ \t]+)?[*_]{0,2}[^\s:=|]{1,40}(?:[ \t]*[:=|])?/u;
const WORD = /[^\s"'`„“”|]{4,64}/g;
/** One word behind a sign, which may be a plain one. */
const ONLY_WORD = /[:=|–—→-][ \t]{1,8}(?<value>[^\s:=|]{4,64})[ \t\r]*$/du;
const SIGN = /[:=|–—→]|\S[ \t]+-[ \t]/;
const REACH = 121;
/** "500g", "3,50€" */
const AMOUNT = /^[\d.,]+(?:\p{L}{0,5}|\p{Sc})$/u;
/** Without blanks, a sentence or a date is one word: "请在24小时内点击链接", and not "向日葵2024". */
const UNSPACED = /^(?!\D{2,12}\d{2,8}$).*[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}]/u;
const LONGEST_LINE = 120;
const SENTENCE = /^(?:\S+\s+){5,}\S*\p{L}[.!?]\s*$/u;
const MOST_OTHERS = 3;

const isListed = (value: string) => isPasswordInList(value) && !AMOUNT.test(value) && !/[、。，]/.test(value);

type Span = readonly [start: number, end: number];

function findInLine(line: string): { passwords: Span[]; word?: Span | undefined } {
  const account = ACCOUNT.exec(line)?.[0] ?? "";
  // A line may hold the password alone.
  const from = account.length < line.trimEnd().length ? account.length : 0;
  const passwords = Array.from(listMatches(line.slice(from), WORD), ({ 0: written, index }): Span => {
    const value = written.replace(/[,;]$/, "");
    return [from + index, from + index + value.length];
  }).filter(([start, end]) => {
    const value = line.slice(start, end);
    return isListed(value) && (from > 0 || !UNSPACED.test(value));
  });
  const { groups, indices } = ONLY_WORD.exec(line) ?? {};
  return {
    passwords,
    word:
      isSecretWord(groups?.value ?? "") && !/\d/.test(groups?.value ?? "")
        ? indices?.groups?.value
        : undefined,
  };
}

/** Up to a heading of another kind, a sentence, or some lines that list nothing. One such line begins another part. */
export function* findListedPasswords(text: string) {
  let done = 0;
  for (const { 0: heading, index } of listMatches(text, HEADING)) {
    let start = index + heading.length;
    const before = `${index > REACH ? "" : "\n"}${text.slice(Math.max(0, index - REACH), index)}`;
    const isHeading = BEFORE.test(before) || (ENDS_WITH_COLON.test(heading) && SENTENCE_BEFORE.test(before));
    if (start <= done || !isHeading) continue;
    const level = /(?<!#)#{1,6}(?=[^\n#]*$)/.exec(before)?.[0].length ?? 6;
    // Another entry of the list in which "Change passwords" is one holds none, unless a sign stands before its value.
    const entry = /\n([ \t]*)[-*•+][ \t]+\S[^\n]*$/.exec(before);
    const least = entry ? (entry[1] ?? "").length + 1 : 0;
    let [passwords, words]: [Span[], Span[]] = [[], []];
    for (let others = 0; start < text.length && others < MOST_OTHERS; ) {
      const next = text.indexOf("\n", start);
      const end = next < 0 ? text.length : next;
      const line = text.slice(start, Math.min(end, start + LONGEST_LINE));
      const headingLevel = /^#*/.exec(line)?.[0].length ?? 0;
      const isOutside = line.trim() !== "" && line.search(/[^ \t]/) < least && !SIGN.test(line);
      if (
        isOutside ||
        end - start > LONGEST_LINE ||
        SENTENCE.test(line) ||
        (headingLevel > 0 && headingLevel <= level)
      )
        break;
      const found = findInLine(line);
      const place = ([from, to]: Span): Span => [start + from, start + to];
      if (found.passwords.length > 0) passwords.push(...found.passwords.map(place));
      else if (found.word) words.push(place(found.word));
      else if (line.trim()) {
        if (passwords.length >= words.length) yield* [...passwords, ...words];
        [passwords, words] = [[], []];
        others++;
      }
      if (found.passwords.length > 0 || found.word) others = 0;
      start = end + 1;
    }
    if (passwords.length >= words.length) yield* [...passwords, ...words];
    done = start;
  }
}
