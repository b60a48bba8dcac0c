/*
 * Gives the decoders bytes in several encodings and expects the same readable text back, also
 * where only the reader's language tells the code page.
 */
import { expect, test } from "vitest";
import { decodeCodePage, decodeText } from "./decodeText.ts";

test.each([
  ["UTF-8", "utf8", []],
  ["UTF-8 with its mark", "utf8", [0xef, 0xbb, 0xbf]],
  ["UTF-16", "utf16le", [0xff, 0xfe]],
  ["the Windows code page", "latin1", []],
] as const)("reads the accents of a file in %s", (_, encoding, mark) => {
  expect(decodeText(Buffer.from([...mark, ...Buffer.from("Prüfung für José", encoding)]))).toBe(
    "Prüfung für José",
  );
});

test("reads the signs that Windows has added to Latin-1", () => {
  expect(decodeText(Buffer.from("9 \x80, c\x9cur, l\x92an", "latin1"))).toBe("9 €, cœur, l’an");
});

// The middle column is what the bytes look like in the Western code page. In the last row no three
// accented letters adjoin, so even a Russian reader gets the Western text.
test.each([
  ["tr-TR", "Iðdýr'ýn ýþýðý", "Iğdır'ın ışığı"],
  ["ru", "Ïðèâåò", "Привет"],
  ["ru", "Prüfung für José", "Prüfung für José"],
])("a reader in %s gets %s as %s", (language, western, expected) => {
  expect(decodeCodePage(Buffer.from(western, "latin1"), language)).toBe(expected);
});
