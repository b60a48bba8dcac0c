/*
 * Checks that letters keep their writers while texts are changed, merged or followed by a caret.
 * The sides of a merge start from the same letters under the empty writer, by which they are
 * matched again.
 */
import { expect, test } from "vitest";
import { mergeWords, moveCaret, readWords, writeWords } from "./letters.ts";
import { mergeChange } from "./whiteboards.ts";

const change = (from: string, to: string, id: string) =>
  writeWords(readWords(from, undefined), to, { id, written: 0 });

// Both replace the 4 of "span = 4", so one 5 remains, but " and oil" replaces no letter, so both
// copies stay.
test.each([
  ["one adds where the other removes", "Buy old lamps", "Buy lamps", "Buy old lamps, two", "Buy lamps, two"],
  ["both mend the same word", "span = 4", "span = 5", "span = 5", "span = 5"],
  ["both write the same words", "Oil", "Oil and oil", "Oil and oil", "Oil and oil and oil"],
  ["one removes all", "Oil", "", "Oil lamps", " lamps"],
])("%s", (_, before, theirs, mine, merged) => {
  const [one, other] = [change(before, theirs, "a"), change(before, mine, "b")];
  expect(mergeWords(readWords(before, undefined), one, other)?.text).toBe(merged);
});

test("a caret stays in its own word while somebody writes the same one beside it", () => {
  const before = change("Some", "SomeSo", "me");
  // The caret at 14 marks ten letters in the middle as new, so the old "So" ends at 16. Without it
  // the first six letters would count as kept.
  const after = writeWords(before, "SomeSome lampsSo", { id: "them", written: 0 }, "SomeSome lamps".length);
  expect(moveCaret(6, before, after)).toBe(16);
});

test.each([[[["x", -1, 3]]], [[["x", 0, 1e12]]], ["letters"], [[["x", 0, 3]]]])(
  "letters that cannot be true, such as %j, cost no words",
  (letters) => {
    const note = (text: string) => ({ id: "n", type: "sticky", text, letters: { text: letters as never } });
    const base = { text: "Oil", letters: { text: letters } };
    const { text } = mergeChange(note("Oil lamps"), {
      type: "object_update",
      object_id: "n",
      data: note("Buy Oil"),
      base,
    });
    expect(text).toBe("Buy Oil lamps");
  },
);

test("letters that somebody claims to have written twice count as written at once", () => {
  // The counts add up to the text's four letters, so only the overlap at number 1 rules them out.
  const twice = [
    ["x", 0, 2],
    ["x", 1, 2],
  ];
  expect(readWords("lamp", twice).letters).toEqual([["", 0, 4]]);
});

test("a list too long to be compared letter by letter keeps the words of both who rewrite it", () => {
  const list = (word: string) => ({
    id: "n",
    type: "bullet",
    items: Array.from({ length: 900 }, (_, at) => `${word.repeat(40)} ${at}`),
  });
  const { items } = mergeChange(list("lamp"), {
    type: "object_update",
    object_id: "n",
    data: list("oil"),
    base: { items: list("fish").items },
  });
  expect(items).toHaveLength(900);
  // Both lookaheads start at the same place, so the words may come in either order.
  for (const item of items as string[]) expect(item).toMatch(/(?=.*lamp)(?=.*oil)/);
});
