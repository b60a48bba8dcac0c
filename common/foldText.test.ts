/*
 * Checks that texts written differently fold to one form, that typed searches split into phrase
 * and words, and that positions in a plain reading lead back to the original. The cases are mostly
 * pairs of spellings, with a few that must not match.
 */
import { expect, test } from "vitest";
import { createTextFilter, foldText, readPlainly, readSearch } from "./foldText.ts";

test.each([
  ["istanbul", "İstanbul'da üç gün"],
  ["ISPARTA", "ısparta"],
  ["strasse", "Lange Straße"],
  ["cafe", "café"],
  ["Montreal", "Montréal"],
  ["Zürich", "Zu\u0308rich"],
  ["lodz", "Łódź"],
  ["افضل", "أفضل"],
  ["مدرسه", "مَدْرَسة"],
  ["שלום", "שָׁלוֹם"],
  ["οδοσ", "Ὁδός"],
  ["елка", "Ёлка"],
  ["한국", "한국".normalize("NFD")],
  ["2026", "٢٠٢٦"],
  ["۲۰۲۶", "२०२६"],
  ["api", "ＡＰＩ"],
  ["हूं", "हूँ"],
  ["हिंदी", "हिन्दी"],
  ["संबंध", "सम्बन्ध"],
  ["مسؤول", "مسئول"],
  ["مسوول", "مسؤول"],
])("%s finds %s, and the other way round", (one, other) => {
  expect(createTextFilter(one)(other)).toBe(true);
  // The filter also evens out quotes and dashes, so foldText is tested by itself here.
  expect(foldText(other)).toContain(foldText(one));
});

// Punctuation goes only from the edges of words, and plus signs are not among it, so "c++"
// survives. A lone "?" would leave nothing, so it is kept.
test.each([
  ["“Night train”", "night train", ["night", "train"]],
  ["Well, does C++ work?", "well, does c++ work", ["well", "does", "c++", "work"]],
  [" ", "", []],
  ["?", "?", ["?"]],
])("a search for %s looks for %s, or for %j", (typed, phrase, words) => {
  expect(readSearch(typed)).toEqual({ phrase, words });
});

test("every script's digits are figures", () => {
  // Covers the first two Unicode planes, code points up to 0x1FFFF.
  const digits = Array.from({ length: 0x20000 }, (_, code) => String.fromCodePoint(code)).filter((one) =>
    /\p{Nd}/u.test(one),
  );
  // Comparing a list with [] makes a failure name the digits that were misread.
  expect(digits.filter((digit) => !/^\d$/.test(foldText(digit)))).toEqual([]);
});

test("vowel signs tell words apart where they are letters: Delhi is no lentil dish", () => {
  expect(createTextFilter("दिल्ली")("दाल कैसे पकाएँ")).toBe(false);
  expect(createTextFilter("दाल")("दिल्ली")).toBe(false);
  expect(createTextFilter("  ")("anything")).toBe(true);
  // A phone writes the second one.
  expect(createTextFilter("l'ébéniste")("Appeler l’ébéniste")).toBe(true);
});

test("a plain reading knows where everything was written", () => {
  const written = "a\u200bZu\u0308rich, ٤١١١\u00a0𝟛, ０３\u20111234";
  const { text, placeOf } = readPlainly(written);
  expect(text).toBe("aZürich, 4111 3, 03-1234");
  const at = text.indexOf("03-");
  expect(written.slice(placeOf(at), placeOf(text.length))).toBe("０３\u20111234");
  // The dropped zero-width space shifts place 1 to 2. The "u" and its mark, read as one letter,
  // add one more, so place 7 becomes 9.
  expect(written.slice(placeOf(1), placeOf(7))).toBe("Zu\u0308rich");
});
