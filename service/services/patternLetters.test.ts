/*
 * Compiles each pattern, runs it over one text of German, French and Russian words, and compares
 * the pieces cut out at the returned spans.
 */
import { expect, test } from "vitest";
import { compilePattern } from "./userPatterns.ts";

const TEXT = "Akt ÖBB-47 von Mandant Müller, mandant André und Иван in Köln, Café.";

// In the row with `\\\\w`, the pattern escapes a backslash, so the `w` behind it is a plain letter
// and must not be widened.
test.each([
  ["Mandant \\w+", true, ["Mandant Müller", "mandant André"]],
  ["\\bMandant [\\w-]+", true, ["Mandant Müller", "mandant André"]],
  ["Mandant [\\w- ]+", true, ["Mandant Müller", "mandant André und Иван in Köln"]],
  ["\\bÖBB-\\d+\\b", false, ["ÖBB-47"]],
  ["(?i)\\b(?:Иван|öl|café)\\b", false, ["Иван", "Café"]],
  ["[\\w-]+47|\\\\w", false, ["ÖBB-47"]],
  ["\\bMan\\b|Köln", true, ["Köln"]],
  ["\\b(?:man|an)\\b|Köln", true, ["Köln"]],
])("the pattern %s finds whole words with any letters", (pattern, ignoresCase, found) => {
  const spans = [...compilePattern(pattern, ignoresCase)(TEXT)];
  expect(spans.map((span) => TEXT.slice(...span))).toEqual(found);
});
