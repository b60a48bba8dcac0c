/*
 * Runs typed strings through the readers of `amounts.ts` and compares the exact result, a value or
 * the full error sentence. Two tests close a circle: what the pages or `writeAmount` print must be
 * read back as the same number. `readAmount` reports failure as an object with an `error`, while
 * `readCount` and `readPercent` return NaN.
 */
import { expect, test } from "vitest";
import { readAmount, readCount, readPercent, writeAmount } from "./amounts.ts";
import { formatFixedUsd } from "./figures.ts";

test.each([
  ["12.50", 12.5],
  ["12,50", 12.5],
  ["0,5", 0.5],
  [".5", 0.5],
  [",5", 0.5],
  [" $ 7 ", 7],
  ["１２．５０", 12.5],
  ["١٬٢٥٠٫٥٠", 1250.5],
  ["۵۰", 50],
  ["५०", 50],
  ["0,125", 0.125],
  ["1,250.50", 1250.5],
  ["1.250,50", 1250.5],
  ["1,250,000", 1_250_000],
  ["1.250.000", 1_250_000],
  ["USD 20", 20],
  ["20,50 US$", 20.5],
  ["20,-", 20],
  ["$1.250,--", 1250],
  ["1’250.–", 1250],
  ["", null],
])("%j is the amount %j", (typed, value) => expect(readAmount(typed)).toEqual({ value }));

test.each(["en", "de", "de-CH", "en-IN", "es", "fr", "pl", "pt-BR", "ru", "sv"])(
  "an amount can be typed as the pages write it in the language %s",
  (language) => {
    // With two decimals, no figure ends in a lone group of three digits, which would be ambiguous.
    // Indian grouping makes the last one 1,25,000.25.
    for (const value of [12.5, 1250.5, 125_000.25])
      expect(readAmount(formatFixedUsd(value, 2, language))).toEqual({ value });
  },
);

test.each([
  ["1,250", "“1,250” can mean two amounts. Enter 1250 or 1.25."],
  ["1.125", "“1.125” can mean two amounts. Enter 1125 or 1.1250."],
  ["-1", "Enter an amount of $0.01 or more."],
  ["-$1", "Enter an amount of $0.01 or more."],
  ["0", "Enter an amount of $0.01 or more."],
  ["1.23456", "Enter an amount with at most 4 decimals."],
  ["20 €", "Amounts are in US dollars. Enter the figure alone, such as 12.50."],
  ["20,- €", "Amounts are in US dollars. Enter the figure alone, such as 12.50."],
  ["20,50 Euro", "Amounts are in US dollars. Enter the figure alone, such as 12.50."],
  ["ten", "Enter an amount in figures, such as 12.50."],
  ["1e5", "Enter an amount in figures, such as 12.50."],
  ["1.2.3", "Enter an amount in figures, such as 12.50."],
])("%j is refused with a reason", (typed, error) => expect(readAmount(typed)).toEqual({ error }));

test("a stored amount can be saved again as its field shows it", () => {
  // 1.125 and 250.001 get a fourth decimal, as in “1.1250”, since `readAmount` refuses “1.125”.
  // 0.125 stays as it is: a leading zero rules out thousands.
  for (const value of [0.125, 1.125, 12.5, 1250, 1.2345, 250.001])
    expect(readAmount(writeAmount(value))).toEqual({ value });
  expect(writeAmount(null)).toBe("");
});

// Unlike an amount, “500.000” is not ambiguous here. Empty input must give NaN, because
// `Number("")` would be 0.
test.each([
  ["500000", 500_000],
  ["500.000", 500_000],
  ["1,250,000", 1_250_000],
  ["1 250 000", 1_250_000],
  ["1.5", 1.5],
  ["1,5", Number.NaN],
  ["many", Number.NaN],
  ["", Number.NaN],
])("%j is the count %j", (typed, count) => expect(readCount(typed)).toBe(count));

test("a percentage has its decimals behind a point or a comma", () => {
  expect(["80", "7,5", "7.5", "8 %", "８０％", "8 of 10", ""].map(readPercent)).toEqual([
    80,
    7.5,
    7.5,
    8,
    80,
    Number.NaN,
    Number.NaN,
  ]);
});
