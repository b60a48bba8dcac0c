/**
 * Account numbers that a country writes in a form of its own. Like a card's, most have digits that check the others, so no word
 * has to name them.
 */
import { listMatches } from "../listMatches.ts";

const sumOf = (digits: string, weights: readonly number[]) =>
  [...digits].reduce((sum, digit, at) => sum + Number(digit) * (weights[at % weights.length] ?? 0), 0);
const remainderOf = (digits: string, divisor: number) =>
  [...digits].reduce((rest, digit) => (rest * 10 + Number(digit)) % divisor, 0);

const CZECH_BANKS = new Set(
  `0100 0200 0300 0600 0710 0720 0800 0900 1100 1111 2010 2020 2060 2070 2100 2250 2260 2600 2700 3030 3050 3060 3100
   3500 4000 4300 5200 5500 5600 5800 6000 6100 6200 6210 6300 6500 6700 6800 7500 7910 7940 7950 7960 7970 7990 8040
   8060 8090 8120 8130 8170 8200 8330 8360 8370 8420`.split(/\s+/),
);
const CZECH_WEIGHTS = [6, 3, 7, 9, 10, 5, 8, 4, 2, 1];
const isCzechPart = (digits = "") => sumOf(digits.padStart(10, "0"), CZECH_WEIGHTS) % 11 === 0;

interface Form {
  readonly pattern: RegExp;
  /** Gets the groups of digits, of which some may be missing. */
  passes(...groups: (string | undefined)[]): boolean;
}

const FORMS: readonly Form[] = [
  {
    // Czechia and Slovakia, with the bank behind the stroke. "č. j. 120317/2010" is a letter of that year.
    pattern: /(?<![\w./-])(?:(\d{2,6})-)?(\d{6,10})\/(\d{4})(?![\w/-]|\.\d)/g,
    passes: (prefix, number, bank) =>
      CZECH_BANKS.has(bank ?? "") &&
      (!/^20[12]0$/.test(bank ?? "") || Boolean(prefix) || (number ?? "").length > 8) &&
      isCzechPart(prefix) &&
      isCzechPart(number),
  },
  {
    // Norway
    pattern: /(?<![\w-]|\d[. ])(\d{4}([. ])\d\d\2\d{5})(?![\w-]|[. ]\d)/g,
    passes: (number) =>
      sumOf((number ?? "").replace(/\D/g, ""), [5, 4, 3, 2, 7, 6, 5, 4, 3, 2, 1]) % 11 === 0,
  },
  {
    // Hungary
    pattern: /(?<![\w-])(\d{8})-(\d{8}(?:-\d{8})?)(?![\w-])/g,
    passes: (bank, number) =>
      [bank, number].every((part) => sumOf((part ?? "").replace("-", ""), [9, 7, 3, 1]) % 10 === 0),
  },
  {
    // Serbia and its neighbours
    pattern: /(?<![\w-])(\d{3})-(\d{1,13})-(\d\d)(?![\w-])/g,
    passes: (bank, number = "", check) => remainderOf(`${bank}${number.padStart(13, "0")}${check}`, 97) === 1,
  },
  // Brazil, where the check digit of each bank is another one, so that a word must stand in front
  {
    pattern:
      /(?<=(?<!\p{L})(?:conta(?:[ -](?:corrente|poupança))?|c\/c)[ \t]?(?:n[º°o]\.?)?[ \t]?:?[ \t]?)(?!20\d\d-)(\d{4,12}-[\dxX])(?![\w-])/giu,
    passes: () => true,
  },
  // Russia, with the kind of the account and its currency
  { pattern: /(?<!\w)(?:40[5-8]|42[0-6])\d\d(?:810|840|978)\d{12}(?!\w)/g, passes: () => true },
  {
    // Argentina
    pattern: /(?<!\w)(\d{8})(\d{14})(?!\w)/g,
    passes: (bank = "", number = "") =>
      sumOf(bank, [7, 1, 3, 9, 7, 1, 3, 1]) % 10 === 0 &&
      sumOf(number, [3, 9, 7, 1, 3, 9, 7, 1, 3, 9, 7, 1, 3, 1]) % 10 === 0,
  },
];

export function* findBankAccounts(text: string) {
  for (const { pattern, passes } of FORMS)
    for (const match of listMatches(text, pattern)) {
      const [whole, ...groups] = match;
      if (passes(...groups)) yield [match.index, match.index + whole.length] as const;
    }
}
