/**
 * Sentences that name a secret, where a letter, a mail or a comment breaks its lines: "the password for the", and below it
 * "camera is …". They are read as if they stood on one line.
 */
import { type PlainReading, readWith } from "../foldText.ts";
import { listMatches } from "../listMatches.ts";
import { CODES, PINS } from "./accessCodes.ts";
import { KEYS } from "./formPasswords.ts";
import { OTHER_NAMES } from "./notedPasswords.ts";
import { ARTICLES, IS_WORDS, PLACES, PREPOSITIONS } from "./noteWords.ts";

/** Also the beginning of a name that goes on in the next line. */
const NAMES = String.raw`pass(?:word|code|phrase)|${OTHER_NAMES}|${PINS}|${CODES}|${KEYS}|mots?(?: de)?(?=\s{1,3}(?:de\s|passe))|kata(?=\s{1,3}sandi)|mật(?=\s{1,3}khẩu)|كلم[ةه](?=\s{1,3}(?:ال)?(?:مرور|سر))`;
/** "To" and "on" say so in Polish and Finnish alone. */
const IS = String.raw`(?:(?<!\p{L})(?:${IS_WORDS}|ε[ίι]ναι|هي|هو|היא|הוא|হল)(?!\p{L})|[は是為为는은]|คือ)`;
const ONLY_IS = String.raw`(?!(?:to|on)(?!\p{L}))${IS}`;
const LEADS_ON = String.raw`(?<!\p{L})(?:${PREPOSITIONS}|${PLACES}|${ARTICLES}|от|для|к|до|від|για|του|της|של)(?!\p{L})`;
/** With what a mail's answer or a comment puts in front of the next line. */
const LINE_END = String.raw`[ \t]{0,3}\r?\n[ \t]{0,8}(?:[>#*/]{1,2}[ \t]{1,3})?`;
const WRAPPED = new RegExp(
  String.raw`(?:${NAMES})[^\n.:;=?!|<>。]{0,100}?(?=:?[ \t]{0,3}\r?\n)(?:(?:(?<=${IS}):?|:(?=\s{1,12}\S{4,64}[ \t]{0,3}(?:\r?\n(?!(?!\w{1,10}:\/\/)(?=\S*(?:\d|\p{L}[^\p{L}\s]\p{L}))\S{4,64}[ \t]{0,3}(?:\r?\n|$))|$)))${LINE_END}(?:[>#*/]{0,2}${LINE_END})?(?=\S)|${LINE_END}(?=${IS}|${LEADS_ON}|passe|sandi|khẩu|(?:ال)?(?:مرور|سر)|\p{L}[^\n.:;=?!|<>。]{0,60}?${ONLY_IS})|(?<=${LEADS_ON})${LINE_END}(?=\p{L}))`,
  "giu",
);
const END = /\s[\s>#*/]{0,60}$/;
const ENDS_WITH_IS = new RegExp(`(?:${IS}|:)$`, "iu");
const ENDS_OPEN = new RegExp(`${LEADS_ON}$`, "iu");
/** The line has told its secret. */
const TOLD = new RegExp(String.raw`\d|${ONLY_IS}[ \t]*\S|है$`, "iu");
const LONG_LINE = 40;
/** A table's row or a list's entry, whose heading must keep its line. */
const ENTRY = new RegExp(String.raw`^[^\n]{0,100}?(?:\t|[,;]\S|(?<!${IS}[ \t]{0,3})[:=][ \t]{0,3}\S)`, "iu");
/** "The new password", and below it "for the guest WiFi: …". Two such lines are a list. */
const BEGINS_ON = new RegExp(String.raw`^(${PREPOSITIONS}|${PLACES})(?!\p{L})(?![^\n]*\n\1\s)`, "iu");
/** What tells its secret by lines of its own: an address with the password below it, or "Netflix: hunter2". */
const LOGIN =
  /^[\w.+-]{1,64}@[\w.-]{1,80}\.[A-Za-z]{2,20}[ \t]{0,20}\r?\n[ \t]{0,20}\S{6,64}[ \t]{0,20}(?:\r?\n|$)/;
const LABELLED =
  /^(?:[-•][ \t]{1,3})?(?![^\s:=\d]*\d[^\s:=]*[ \t])\p{L}[^\n:=]{1,30}(?:[:=][ \t]{1,3}\S{3,64}|:\d{3,8})[ \t]{0,3}(?:\r?\n|$)/u;
/** Before the name of a table's last column. */
const COLUMN = /[,;][ \t]?["']?$/;

/** Below a short line, a capital begins another sentence. */
function goesOn(text: string, { 0: found, index }: RegExpExecArray): boolean {
  const line = found.replace(END, "");
  // "Passwords:", and below it each on a line of its own. Behind the bare name a value is found there anyway.
  if (/^\S+:$/.test(line)) return false;
  const next = text.slice(index + found.length, index + found.length + 120);
  if (LOGIN.test(next)) return false;
  if (ENDS_WITH_IS.test(line)) return !line.endsWith(":") || !LABELLED.test(next);
  if (TOLD.test(line)) return false;
  const isRow = COLUMN.test(text.slice(Math.max(0, index - 3), index)) && /^[^\n]*,/.test(next);
  if (!ENDS_OPEN.test(line) && (isRow || (!BEGINS_ON.test(next) && ENTRY.test(next)))) return false;
  const end = index + line.length;
  const isLong = end >= LONG_LINE && !text.slice(end - LONG_LINE, end).includes("\n");
  return ENDS_OPEN.test(line) || isLong || !/^\p{Lu}/u.test(text.charAt(index + found.length));
}

/** So often is a sentence broken before it has told its secret. */
const MOST_BREAKS = 3;

export function readAcrossLines(plain: PlainReading): PlainReading {
  let reading = plain;
  for (let breaks = 0; breaks < MOST_BREAKS; breaks++) {
    const { text, placeOf } = reading;
    const wrapped = Array.from(listMatches(text, WRAPPED), (match) => goesOn(text, match));
    if (!wrapped.includes(true)) break;
    let at = 0;
    const joined = readWith(text, WRAPPED, (found) => (wrapped[at++] ? found.replace(END, " ") : found));
    reading = { text: joined.text, placeOf: (place) => placeOf(joined.placeOf(place)) };
  }
  return reading;
}
