/** Amounts in US dollars, and other numbers, as people of all countries type them. All fields read them here. */

import { formatPlainUsd } from "./figures.ts";
import { readPlainly } from "./foldText.ts";

export type ReadAmount = { readonly value: number | null } | { readonly error: string };

export interface AmountRange {
  readonly min?: number;
  readonly max?: number;
}

/** "1,250" and "1.250": each is 1250 in one country and 1.25 in another. */
const AMBIGUOUS = /^([1-9]\d{0,2})[.,](\d{3})$/;
const PLAIN = /^(\d+\.?|\d*\.\d{1,4})$/;
/** "12,50", "0,125": the comma cannot stand between thousands. */
const COMMA_DECIMALS = /^(\d*,\d{1,2}|\d*,\d{4}|0?,\d{3})$/;
/** "1,250.50", "1,250,000", and in India "1,25,000" */
const GROUPED_BY_COMMA = /^\d{1,3}(,\d{2,3})*,\d{3}\.\d{1,4}$|^\d{1,3}(,\d{2,3})+,\d{3}$/;
/** "1.250,50", "1.250.000" */
const GROUPED_BY_POINT = /^\d{1,3}(\.\d{3})+,\d{1,2}$|^\d{1,3}(\.\d{3}){2,}$/;
/** "20,-" and the Swiss "20.–": no cents. */
const NO_CENTS = /(?<=\d[.,])[-–—]{1,2}$/;
const DOLLARS = /^(-?)\s*(?:USD|(?:US)?\$)\s*|(?<!\s)\s*(?:USD|(?:US)?\$)$/gi;
const OTHER_CURRENCY = /\p{Sc}|(?<!\p{L})(?:euros?|eur|gbp|chf)(?!\p{L})/iu;

/** An East Asian keyboard types "１２．５０", and an Arabic one "١٢٫٥٠". */
const toPlainSigns = (typed: unknown) =>
  readPlainly(String(typed ?? ""))
    .text.replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replaceAll("٫", ".")
    .replaceAll("٬", "")
    .trim();

/** "12 500" and "12'500" mean the same everywhere. */
const joinGroups = (text: string) => text.replace(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, "");

/** The number, or for the user what is wrong with it. */
function readNumber(text: string): number | string {
  const [isAmbiguous, whole, rest = ""] = AMBIGUOUS.exec(text) ?? [];
  if (isAmbiguous)
    return `“${text}” can mean two amounts. Enter ${whole}${rest} or ${writeAmount(Number(`${whole}.${rest}`))}.`;
  if (PLAIN.test(text)) return Number(text);
  if (COMMA_DECIMALS.test(text)) return Number(text.replace(",", "."));
  if (GROUPED_BY_COMMA.test(text)) return Number(text.replaceAll(",", ""));
  if (GROUPED_BY_POINT.test(text)) return Number(text.replaceAll(".", "").replace(",", "."));
  if (/^\d*[.,]\d{5,}$/.test(text)) return "Enter an amount with at most 4 decimals.";
  if (OTHER_CURRENCY.test(text)) return "Amounts are in US dollars. Enter the figure alone, such as 12.50.";
  return "Enter an amount in figures, such as 12.50.";
}

/** What a field shows for a stored amount. With three decimals it could be read as thousands. */
export function writeAmount(amount: number | null | undefined): string {
  const text = String(amount ?? "");
  return AMBIGUOUS.test(text) ? `${text}0` : text;
}

/** Null when nothing is typed. The error is for the user. */
export function readAmount(typed: unknown, { min = 0.01, max }: AmountRange = {}): ReadAmount {
  const text = joinGroups(toPlainSigns(typed).replace(DOLLARS, "$1").replace(NO_CENTS, "00"));
  if (text === "") return { value: null };
  const isNegative = text.startsWith("-");
  const value = readNumber(text.replace(/^-\s*/, ""));
  if (typeof value === "string") return { error: value };
  if (isNegative || value < min || (max !== undefined && value > max))
    return {
      error:
        max === undefined
          ? `Enter an amount of ${formatPlainUsd(min)} or more.`
          : `Enter an amount from ${formatPlainUsd(min)} to ${formatPlainUsd(max)}.`,
    };
  return { value };
}

/** The amount of a text that has no error. */
export function amountOf(typed: unknown, range?: AmountRange): number | null {
  const read = readAmount(typed, range);
  return "value" in read ? read.value : null;
}

/** A percentage, which may have decimals. NaN for what is no number. */
export function readPercent(typed: string): number {
  const [, figure] = /^((?:\d*[.,])?\d+)\s?%?$/.exec(toPlainSigns(typed)) ?? [];
  return Number(figure?.replace(",", "."));
}

/** A number of tokens or the like: "500.000", "500,000" and "500 000" are one. Whether it is whole is the caller's to check. */
export const readCount = (typed: string): number =>
  Number(joinGroups(toPlainSigns(typed)).replace(/(?<=\d)[.,](?=\d{3}(?!\d))/g, "") || Number.NaN);
