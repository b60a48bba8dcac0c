/** Card and account numbers, which carry a check of their own. */
import { listMatches } from "../listMatches.ts";

/**
 * How the cards' numbers begin, and how long they are. Order numbers, book numbers and times since 1970 pass the check
 * digit one time in ten.
 */
const CARD =
  /^(?:4(?:\d{12}|\d{15}|\d{18})|5[1-5]\d{14}|2[2-7]\d{14}|3[47]\d{13}|3[0689]\d{12,17}|35\d{14,17}|(?:5[06-8]|6)\d{11,17}|1\d{14})$/;
const isOtherNumber = (written: string) => !CARD.test(written.replace(/\D/g, ""));

/**
 * Where each group of a run of digits ends, and the Luhn sums up to each digit: with the digits in even places doubled, and
 * with those in odd places. The difference of two sums is that of the digits between them.
 */
function readRun(text: string, start: number, end: number) {
  const ends = new Int32Array(((end - start) >> 1) + 1);
  const sums = [new Int32Array(end - start + 1), new Int32Array(end - start + 1)] as const;
  let groups = 0;
  let digits = 0;
  let doubledEven = 0;
  let doubledOdd = 0;
  for (let at = start; at <= end; at++) {
    const digit = at < end ? text.charCodeAt(at) - 48 : -1;
    if (digit >= 0) {
      const doubled = digit > 4 ? digit * 2 - 9 : digit * 2;
      doubledEven += digits % 2 === 0 ? doubled : digit;
      doubledOdd += digits % 2 === 0 ? digit : doubled;
      digits++;
      sums[0][digits] = doubledEven;
      sums[1][digits] = doubledOdd;
    } else ends[groups++] = at;
  }
  return { ends: ends.subarray(0, groups), sums };
}

/** What a letter touches belongs to another word. */
const isWord = (character = "") => /\w/.test(character);
const isFraction = (text: string, start: number) => /\d\.$/.test(text.slice(Math.max(0, start - 2), start));

/**
 * The longest row of digit groups comes first. An expiry date or a security code behind the card makes that one
 * fail, so shorter ones follow.
 */
function cardsIn(text: string, runStart: number, runEnd: number): [start: number, end: number][] {
  const cards: [start: number, end: number][] = [];
  const { ends, sums } = readRun(text, runStart, runEnd);
  const groups = isWord(text[runEnd]) ? ends.length - 1 : ends.length;
  const endOf = (group: number) => (group < 0 ? runStart - 1 : (ends[group] as number));
  // One separator stands between two groups.
  const digitsUpTo = (group: number) => endOf(group) - runStart - group;
  const opening = isWord(text[runStart - 1]) || isFraction(text, runStart) ? 1 : 0;
  for (let first = opening; first < groups; first++) {
    const start = endOf(first - 1) + 1;
    // Cards are written in groups of four and more; a row of small numbers is none.
    if (endOf(first) - start < 4) continue;
    const before = digitsUpTo(first - 1);
    let last = first;
    while (last < groups && digitsUpTo(last) - before <= 19) last++;
    for (last--; last >= first; last--) {
      const digits = digitsUpTo(last);
      const cardEnd = endOf(last);
      if (digits - before < 13) break;
      // Counted from the last digit, which is not doubled, every other one is.
      const sum = sums[digits % 2 === 0 ? 0 : 1];
      const isCard = ((sum[digits] ?? 0) - (sum[before] ?? 0)) % 10 === 0;
      if (!isCard || isOtherNumber(text.slice(start, cardEnd))) continue;
      cards.push([start, cardEnd]);
      first = last;
      break;
    }
  }
  return cards;
}

/** As some write them on paper: "4111.1111.1111.1111", "4111–1111–1111–1111". */
const OTHERWISE_PARTED = /(?<![\w.])\d{4}([./_·–])(?:\d{4}\1\d{4}\1\d{4}|\d{6}\1\d{4,5})(?![\w]|\.\d)/g;

/** Across lines, as a letter or a narrow screen breaks it. A column of numbers has more of them. */
const BROKEN =
  /(?<![\w.]|\d[ \t]{0,4}\r?\n[ \t]{0,4})\d{4}(?:(?:[ -]|[ \t]{0,4}\r?\n[ \t>]{0,4})?\d{4}){3}(?![\w]|\.\d|[ \t]{0,4}\r?\n[ \t]{0,4}\d)/g;

export function* findCards(text: string) {
  for (const { 0: written, index } of listMatches(text, BROKEN)) {
    const digits = written.replace(/\D/g, "");
    if (written.includes("\n") && cardsIn(digits, 0, digits.length).length > 0)
      yield [index, index + written.length] as const;
  }
  for (const { 0: written, index } of listMatches(text, OTHERWISE_PARTED)) {
    const digits = written.replace(/\D/g, "");
    if (cardsIn(digits, 0, digits.length).length > 0) yield [index, index + written.length] as const;
  }
  for (const { 0: run, index } of listMatches(text, /\d(?:[ -]?\d){12,}/g))
    yield* cardsIn(text, index, index + run.length);
}

/**
 * How long a country's account numbers are, with the country's letters in front. Those in the last lines stand in no
 * register, and banks write them all the same, as in Iran and much of Africa.
 */
const IBAN_LENGTHS = new Map(
  `AD24 AE23 AL28 AT20 AZ28 BA20 BE16 BG22 BH22 BI27 BR29 BY28 CH21 CR22 CY28 CZ24 DE22 DJ27 DK18 DO28 EE20 EG29 ES24
   FI18 FK18 FO18 FR27 GB22 GE22 GI23 GL18 GR27 GT28 HN28 HR21 HU28 IE22 IL23 IQ23 IS26 IT27 JO30 KW30 KZ20 LB28 LC32
   LI21 LT20 LU20 LV21 LY25 MC27 MD24 ME22 MK19 MN20 MR27 MT31 MU30 NI28 NL18 NO15 OM23 PK24 PL28 PS29 PT25 QA29 RO24
   RS22 RU33 SA24 SC31 SD18 SE24 SI19 SK24 SM27 SO23 ST25 SV28 TL23 TN24 TR26 UA29 VA22 VG24 XK20 YE30
   AO25 BF28 BJ28 CF27 CG27 CI28 CM27 CV25 DZ26 GA27 GQ27 GW25 IR26
   KM27 MA28 MG27 ML28 MZ25 NE28 SN28 TD27 TG28`
    .split(/\s+/)
    .map((entry) => [entry.slice(0, 2), Number(entry.slice(2))]),
);
const IBAN_START = /(?<![A-Za-z0-9])[A-Za-z]{2}\d\d(?=[ \t.\u00a0-]?[A-Za-z0-9]{2})/g;
const REST = new Map(
  [...new Set(IBAN_LENGTHS.values())].map((length) => [
    length,
    new RegExp(`(?:(?:[ \\t.\\u00a0-]|\\r?\\n)?[A-Za-z0-9]){${length - 4}}(?!\\w)`, "y"),
  ]),
);

/** Poland writes the same number without the country's letters. */
const POLISH_ACCOUNT = /(?<![\w.-]|\d )\d\d(?:[ -]?\d{4}){6}(?![\w-]| \d)/g;

/** With or without blanks or hyphens between its groups. The wide gaps of a PDF's narrow columns are tabs. */
export function* findIbans(text: string) {
  for (const { 0: written, index } of listMatches(text, POLISH_ACCOUNT))
    if (passesIbanCheck(`PL${written}`, 0, written.length + 2))
      yield [index, index + written.length] as const;
  for (const { 0: opening, index } of listMatches(text, IBAN_START)) {
    const rest = REST.get(IBAN_LENGTHS.get(opening.slice(0, 2).toUpperCase()) ?? 0);
    if (!rest) continue;
    rest.lastIndex = index + opening.length;
    if (rest.test(text) && passesIbanCheck(text, index, rest.lastIndex))
      yield [index, rest.lastIndex] as const;
  }
}

/** The number's first four characters count last. A sentence passes by chance, so there must be more digits than letters. */
function passesIbanCheck(text: string, start: number, end: number): boolean {
  let remainder = 0;
  let digits = 0;
  let letters = 0;
  const read = (from: number, to: number) => {
    for (let at = from; at < to; at++) {
      const code = text.charCodeAt(at);
      if (code >= 48 && code <= 57) {
        digits++;
        remainder = (remainder * 10 + code - 48) % 97;
      } else if (code >= 65 && code <= 122) {
        letters++;
        // A is 10 and Z is 35, in capitals or not.
        remainder = (remainder * 100 + (code & 31) + 9) % 97;
      }
    }
  };
  read(start + 4, end);
  read(start, start + 4);
  return remainder === 1 && digits >= letters;
}
