import { expect, test } from "vitest";
import { mergeField } from "./mergeFields.ts";

test.each([
  ["items", ["Lamps"], ["Lamps", "Candles"], ["Lanterns"], ["Lanterns", "Candles"]],
  ["items", ["a", "b"], ["new", "a", "b"], ["a", "b and more"], ["new", "a", "b and more"]],
  ["items", ["one item"], ["one small item"], ["one item, mine"], ["one small item, mine"]],
  ["items", ["a", "b", "c"], ["a", "c"], ["a", "b", "c", "d"], ["a", "c", "d"]],
  ["text", "span = 4", "the span = 4", "span = 5", "the span = 5"],
  ["text", "🌊", "🌊🌊", "🌅", "🌊🌅"],
  ["comments", [], [{ text: "hers" }], [{ text: "his" }], [{ text: "hers" }, { text: "his" }]],
  ["color", "#fef08a", "#bbf7d0", "#bfdbfe", "#bfdbfe"],
  ["text", undefined, "theirs", "mine", "mine"],
])("%s of two people: %j became %j and %j", (name, before, theirs, mine, merged) => {
  expect(mergeField(name, before, theirs, mine)).toEqual(merged);
});
