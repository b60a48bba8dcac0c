/**
 * Passwords that a program has made of all signs there are, as in "password: K(LEc})u`p90\(Wt". Other detectors end at the
 * first bracket or quote, where code or a sentence would end. Hardly anything but a password looks so random.
 */
import { listMatches } from "../listMatches.ts";

/** The second group holds what only this detector knows: settings and calls that take a password. */
const NAME =
  /(pass(?:w|c|ph|e\b|_|\b)|pwd?\b|\bpsk\b|kennwort|contrase|senha|parol|wachtwoord|lösenord|hasł|hesl|\bmdp\b|şifre|salasana|парол|密码|密碼|パスワード|비밀번호)|(storePassword|bindpw|\bmaster\b|\.login\(|connect(?:ion)?\()/gi;
/** To the end of the next line: a table's head names what stands below it. */
const REACH = 200;
/**
 * In quotes, which carry a backslash in JSON text, or up to a tag's end; then up to the next blank; then up to what parts
 * a table's columns.
 */
const CANDIDATES = [
  /\\"((?:[^"\\\n]|\\\\\\?[^\n]){8,128}?)\\"|"((?:[^"\\\n]|""|\\[^\n]){8,128})"(?!")|'((?:[^'\\\n]|\\[^\n]){8,128})'|>([^\s<]{8,128})<\//dg,
  /(?<=[\s=:(])(\S{8,128})/dg,
  /(?<=[,;|\t]|\n)([^\s,;|]{8,128})/dg,
];

/** A name or a quote that belongs to the text around it. */
const OPENING = /^(?:[\w.-]{3,40}=)?\\?["'`(]/;
/** Where all others end. */
const ENDS_OTHERS = /["'`\\,;|*(){}[\]<>]/;
/** What closes a text, a list or a sentence behind the password. */
const CLOSING = /(?:\\{0,3}["'`][\])}>,;:.]{0,3}|[.,;:)]{1,3})$/;

/** What code, patterns and formats are made of. */
const CODE =
  /\(\?|\\[dswb]|\.\*|[aA]-[zZ]|0-9|=>|&&|\|\||\$\{|\(\)|\);|%[\d.]{0,4}[sdf]|\*\*|--|==|::|\/\/|<\/|\]\(|\)[.)]|Array\(|\.\w{2,20}\(|"[:,]|[[{]\\{0,3}"/;
/** In other texts only these stand between letters and digits. */
const COMMON_SIGNS = /[\s\w.,:/+=-]/;
const kindOf = (sign: string) =>
  /[a-z]/.test(sign) ? "a" : /[A-Z]/.test(sign) ? "A" : /\d/.test(sign) ? "0" : "!";

export function looksGenerated(value: string): boolean {
  if (CODE.test(value) || /\p{L}{9}|[a-z]{5}|[A-Z]{5}|[^!-~]/u.test(value)) return false;
  if (value.length < 8) return false;
  const signs = [...value];
  const kinds = signs.map(kindOf);
  const count = (kind: string) => kinds.filter((one) => one === kind).length;
  const changes = kinds.filter((kind, at) => at > 0 && kind !== kinds[at - 1]).length;
  return (
    signs.some((sign) => !COMMON_SIGNS.test(sign)) &&
    count("!") <= 0.65 * signs.length &&
    count("a") > 0 &&
    count("A") > 0 &&
    (count("0") > 0 || signs.length >= 12) &&
    changes >= 0.45 * signs.length &&
    new Set(signs).size >= 0.7 * signs.length
  );
}

/** The rest of a name's line, and the next. */
const LINES = /^[^\n]*(?:\n[^\n]*)?/;

export function* findGeneratedPasswords(text: string) {
  let done = 0;
  for (const { index, 0: name, 2: own } of listMatches(text, NAME)) {
    const from = Math.max(done, index + name.length);
    const [part = ""] = LINES.exec(text.slice(from, index + name.length + REACH)) ?? [];
    done = from + part.length;
    for (const match of CANDIDATES.flatMap((pattern) => [...listMatches(part, pattern)])) {
      const at = match.slice(1).findIndex((value) => value !== undefined) + 1;
      const [start] = match.indices?.[at] ?? [];
      const closed = (match[at] ?? "").replace(CLOSING, "");
      const value = closed.replace(OPENING, "");
      if (start === undefined || !looksGenerated(value)) continue;
      const first = from + start + closed.length - value.length;
      if (own || ENDS_OTHERS.test(value)) yield [first, first + value.length] as const;
    }
  }
}
