/** Amounts in US dollars as people type them. All fields read them here. */

import { formatPlainUsd } from "./figures.ts";

export type ReadAmount = { readonly value: number | null } | { readonly error: string };

export interface AmountRange {
  readonly min?: number;
  readonly max?: number;
}

const PLAIN = /^(\d+\.?|\d*\.\d{1,4})$/;
/** "12,50", "0,125": the comma cannot stand between thousands. */
const COMMA_DECIMALS = /^(\d*,\d{1,2}|\d*,\d{4}|0?,\d{3})$/;
/** "1,250.50", "1,250,000" */
const GROUPED_BY_COMMA = /^\d{1,3}(,\d{3})+\.\d{1,4}$|^\d{1,3}(,\d{3}){2,}$/;
/** "1.250,50" */
const GROUPED_BY_POINT = /^\d{1,3}(\.\d{3})+,\d{1,2}$/;

function readNumber(text: string): number | string {
  if (PLAIN.test(text)) return Number(text);
  if (COMMA_DECIMALS.test(text)) return Number(text.replace(",", "."));
  if (GROUPED_BY_COMMA.test(text)) return Number(text.replaceAll(",", ""));
  if (GROUPED_BY_POINT.test(text)) return Number(text.replaceAll(".", "").replace(",", "."));
  const [whole = "", rest = ""] = text.split(",");
  if (/^\d{1,3},\d{3}$/.test(text))
    return `“${text}” can mean two amounts. Enter ${whole}${rest} or ${Number(`${whole}.${rest}`)}.`;
  if (/^\d*[.,]\d{5,}$/.test(text)) return "Enter an amount with at most 4 decimals.";
  return "Enter an amount in figures, such as 12.50.";
}

/** Null when nothing is typed. The error is for the user. */
export function readAmount(typed: unknown, { min = 0.01, max }: AmountRange = {}): ReadAmount {
  const text = String(typed ?? "")
    .trim()
    .replace(/^(-?)\s*\$\s*/, "$1");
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
