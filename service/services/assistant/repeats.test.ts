/*
 * Checks which repeats give way to a note and which stay as they are. Each test fills an instance
 * of its own, and the order of its calls matters: a text is a repeat only once its first copy has
 * been taken in.
 */
import { expect, test } from "vitest";
import { createRepeats } from "./repeats.ts";

test("a repeat gives way to a note only where all of it goes along anyway, and where that is shorter", () => {
  const pier = "The north pier\nneeds new timber. ".repeat(20);
  const repeats = createRepeats();
  expect(repeats.replaceFile({ name: "pier.txt", text: pier })).toBeUndefined();
  // Both passages are found although the first has a blank for a line break, since white space is
  // evened out before the search.
  expect(repeats.replacePassages(`${pier.slice(0, 150).replace("\n", " ")}\n…\n${pier.slice(0, 100)}`)).toBe(
    "(It stands in the file “pier.txt”.)",
  );
  const saved = repeats.countSavedTokens();
  expect(saved).toBeGreaterThan(0);

  expect(repeats.replacePassages(`${pier.slice(0, 150)} … And what the file lacks.`)).toBeUndefined();
  // This does stand in the file, but its 16 characters are fewer than the note's.
  expect(repeats.replacePassages("needs new timber")).toBeUndefined();
  expect(repeats.replaceFile({ name: "other.txt", text: `${pier}!` })).toBeUndefined();
  expect([repeats.isRepeatedMemory("I sail."), repeats.countSavedTokens()]).toEqual([false, saved]);
  expect(repeats.isRepeatedMemory("I  sail.")).toBe(true);
});

test("a file that differs from another one in its indentation alone goes along too", () => {
  const indentBy = (blanks: string) => `services:\n  web:\n${blanks}image: nginx\n`.repeat(10);
  const repeats = createRepeats();
  expect(repeats.replaceFile({ name: "compose.yml", text: indentBy("  ") })).toBeUndefined();
  // Evened out, the two texts are equal, but whole files are compared exactly.
  expect(repeats.replaceFile({ name: "backup.yml", text: indentBy("    ") })).toBeUndefined();
  expect(repeats.replaceFile({ name: "copy.yml", text: indentBy("    ") })).toBe(
    "(The same text as in the file “backup.yml”.)",
  );
});
