import { expect, test } from "vitest";
import { showHiddenSigns } from "./visibleSigns.ts";

test.each([
  ["file\u202egnp.exe", "file⟨U+202E⟩gnp.exe"],
  ["a\u3164\u034f\u{1d173}", "a⟨U+3164⟩⟨U+034F⟩⟨U+1D173⟩"],
  // A letter of another text behind each one that shows.
  ["a\u{e0141}b\u{e0142}", "a⟨U+E0141⟩b⟨U+E0142⟩"],
  ["a\u00ad\u200d\u200c", "a\u00ad⟨U+200D⟩⟨U+200C⟩"],
])("a sign that can't be seen shows: %j", (text, shown) => {
  expect(showHiddenSigns(text)).toBe(shown);
});

test.each([
  "❤\ufe0f\u200d🔥",
  "1\ufe0f\u20e3",
  "葛\u{e0100}",
  "می\u200cخواهم",
  "Donau\u00addampf",
  "one\n\ttwo",
])("what a language needs stays: %j", (text) => expect(showHiddenSigns(text)).toBe(text));
