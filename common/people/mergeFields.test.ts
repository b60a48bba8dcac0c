/*
 * Checks how two edits of one starting value are joined, first for single fields, then for lists.
 * Both tables give the value before, theirs, mine and the result; swapping the middle two can
 * change whose words come first.
 */
import { expect, test } from "vitest";
import { mergeField, mergeItems, readItems } from "./mergeFields.ts";

// In the second row of comments, mine repeats one that theirs already holds, so it isn't added
// twice.
test.each([
  ["text", "span = 4", "the span = 4", "span = 5", "the span = 5"],
  ["text", "one two three", "one three", "one two three four", "one three four"],
  ["text", "🌊", "🌊🌊", "🌅", "🌅🌊"],
  ["text", "Oil", "Oil and lamps", "Oil, then", "Oil, then and lamps"],
  ["comments", [], [{ text: "hers" }], [{ text: "his" }], [{ text: "hers" }, { text: "his" }]],
  [
    "comments",
    [],
    [{ text: "his" }, { text: "hers" }],
    [{ text: "his" }],
    [{ text: "his" }, { text: "hers" }],
  ],
  ["color", "#fef08a", "#bbf7d0", "#bfdbfe", "#bfdbfe"],
  ["text", undefined, "theirs", "mine", "mine"],
  ["result", "old", "hers", "his", "hers\n\nhis"],
  ["result", "old", "old", "new", "new"],
])("%s of two people: %j became %j and %j", (name, before, theirs, mine, merged) => {
  expect(mergeField(name, before, theirs, mine)).toEqual(merged);
});

/** "a:Lamps" is an item with the id "a". */
const listOf = (...items: string[]) => ({
  items: items.map((item) => item.slice(2)),
  itemIds: items.map((item) => item.slice(0, 1)),
});
// A removed item returns only if the other side changed its text: "b" stays gone while still
// empty, but comes back once it reads "Oil".
test.each([
  ["each adds an item", ["a:Lamps"], ["a:Lamps", "b:"], ["a:Lamps", "c:"], ["a:Lamps", "b:", "c:"]],
  [
    "both write in one",
    ["a:one item"],
    ["a:one small item"],
    ["a:one item, mine"],
    ["a:one small item, mine"],
  ],
  ["one removes, one adds", ["a:", "b:", "c:"], ["a:", "c:"], ["a:", "b:", "c:", "d:"], ["a:", "c:", "d:"]],
  ["one removes what the other fills", ["a:x", "b:"], ["a:x"], ["a:x", "b:Oil"], ["a:x", "b:Oil"]],
  ["one fills what the other removes", ["a:x", "b:"], ["a:x", "b:Oil"], ["a:x"], ["a:x", "b:Oil"]],
])("a list in which %s", (_, before, theirs, mine, merged) => {
  expect(mergeItems(listOf(...before), listOf(...theirs), listOf(...mine))).toEqual(listOf(...merged));
});

// Ids count only when there are as many different ones as items: ["a", "a"] has one for two, so
// both items get their positions instead.
test("a list without ids, or with some that don't fit, counts its items", () => {
  for (const itemIds of [undefined, ["a"], ["a", "a"]])
    expect(readItems({ items: ["x", "y"], itemIds })).toEqual([
      { id: "#0", text: "x" },
      { id: "#1", text: "y" },
    ]);
});
