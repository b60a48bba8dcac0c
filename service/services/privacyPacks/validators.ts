/** The checks that a pack can ask of a match, so that a number of the right shape alone is not hidden. */
import type { PatternValidator } from "#common/catalogue/manifest.ts";

const digitsOf = (text: string) => [...text.replace(/\D/g, "")].map(Number);
const compact = (text: string) => text.replace(/[\s-]/g, "").toUpperCase();
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);

/** The first two digits that no employer identification number has. */
const UNASSIGNED_EIN_PREFIXES = "00 07 08 09 17 18 19 28 29 49 69 70 78 79 89 96 97".split(" ");

/** The shapes that the states' licence numbers have among them; a match does not say which state is meant. */
const LICENCE_SHAPES =
  /^(\d{4,14}|[A-Z]\d{4,18}|[A-Z]{2}\d{3,7}[A-Z]?|[A-Z]\d{6}[A-Z]|\d{2,9}[A-Z]{1,3}\d{0,5}|(?=.*\d)[A-Z][A-Z*\d]{11})$/;

export const VALIDATORS: Record<PatternValidator, (match: string) => boolean> = {
  luhn(match) {
    const weighted = digitsOf(match)
      .reverse()
      .map((digit, at) => (at % 2 === 0 ? digit : digit * 2 - (digit > 4 ? 9 : 0)));
    return weighted.length > 1 && sum(weighted) % 10 === 0;
  },
  iban_check(match) {
    const iban = compact(match);
    if (!/^[A-Z]{2}\d{2}[A-Z\d]{11,30}$/.test(iban)) return false;
    const number = [...iban.slice(4), ...iban.slice(0, 4)].map((sign) => Number.parseInt(sign, 36)).join("");
    return BigInt(number) % 97n === 1n;
  },
  aba_routing(match) {
    const digits = digitsOf(match);
    return digits.length === 9 && sum(digits.map((digit, at) => digit * ([3, 7, 1][at % 3] ?? 0))) % 10 === 0;
  },
  ein_prefix(match) {
    const digits = digitsOf(match).join("");
    return digits.length === 9 && !UNASSIGNED_EIN_PREFIXES.includes(digits.slice(0, 2));
  },
  dl_state_match: (match) => LICENCE_SHAPES.test(compact(match)),
};
