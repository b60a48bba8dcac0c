/*
 * Checks that rewriteAmounts puts dollar amounts and token counts into the reader's language and
 * leaves foreign notations alone.
 */
import { expect, test } from "vitest";
import { rewriteAmounts } from "./figures.ts";

/**
 * The amounts have two, no and four decimals, and each must keep its number of decimals.
 */
const text = "It stands at $1,250.50 of $2,000, and may take $0.0125. 3 models used 2,000,000 tokens.";

test.each([
  ["en", text],
  [
    "de",
    "It stands at 1.250,50\u00a0$ of 2.000\u00a0$, and may take 0,0125\u00a0$. 3 models used 2.000.000 tokens.",
  ],
])("the service's amounts in the form of the reader's language: %s", (language, written) => {
  expect(rewriteAmounts(text, language)).toBe(written);
});

test.each(["$95.000", "$1.234,56", "$1.500.000", "R$50"])(
  "an amount that a model has written in another form stays: %s",
  (amount) => {
    expect(rewriteAmounts(`Kurs: ${amount}.`, "de")).toBe(`Kurs: ${amount}.`);
  },
);
