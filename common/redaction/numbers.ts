/** Card and account numbers, which carry a check of their own. */

/** Book numbers, times since 1970, the ids made from them and filled-up zeros pass the check one time in ten. */
const isOtherNumber = (written: string) =>
  /^(?:97[89]\d{10}|1(?!\d{14}$)\d+|0\d+)$/.test(written.replace(/\D/g, ""));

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
    if (first > opening && endOf(first) - start < 4) continue;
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

export function* findCards(text: string) {
  for (const { 0: run, index } of text.matchAll(/\d(?:[ -]?\d){12,}/g))
    yield* cardsIn(text, index, index + run.length);
}

export function passesIbanCheck(text: string): boolean {
  const iban = text.replace(/\s/g, "").toUpperCase();
  if (iban.length < 15 || iban.length > 34) return false;
  let remainder = 0;
  for (const character of iban.slice(4) + iban.slice(0, 4)) {
    const value = Number.parseInt(character, 36);
    remainder = (remainder * (value > 9 ? 100 : 10) + value) % 97;
  }
  return remainder === 1;
}
