/*
 * Tests the three-way merge of what this side began with, what it wants and what has been saved
 * meanwhile. The first table expects changes that join without a conflict, the second the path of
 * the one conflict. The last feeds in large input and limits both the time and the size of the
 * conflicts.
 */
import { expect, it } from "vitest";
import { mergeChanges } from "./mergeChanges.ts";

// In the last row the saved order leads, as nothing was moved here: 2 and 3 go behind "a", 4
// behind "c", and 1, with no kept item before it, to the end.
it.each([
  ["different fields", { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, b: 3 }, { a: 2, b: 3 }],
  [
    "fields deep inside",
    { t: { x: "", y: "" } },
    { t: { x: "mine", y: "" } },
    { t: { x: "", y: "theirs" } },
    { t: { x: "mine", y: "theirs" } },
  ],
  [
    "a field that the other removed",
    { t: { x: 1, y: 1 } },
    { t: { x: 2, y: 1 } },
    { t: { x: 1 } },
    { t: { x: 2 } },
  ],
  ["a record that did not exist yet", {}, { t: { x: 1 } }, { t: { y: 2 } }, { t: { x: 1, y: 2 } }],
  ["the same change twice", { a: 1 }, { a: 2 }, { a: 2 }, { a: 2 }],
  [
    "an order of fields",
    { t: { x: 1, y: 2 } },
    { t: { y: 2, x: 1 } },
    { t: { x: 3, y: 2 } },
    { t: { x: 3, y: 2 } },
  ],
  [
    "items added by both",
    { l: ["a"] },
    { l: ["a", "mine"] },
    { l: ["a", "theirs"] },
    { l: ["a", "mine", "theirs"] },
  ],
  [
    "an item removed here, one added there",
    { l: ["a", "b"] },
    { l: ["b"] },
    { l: ["a", "b", "c"] },
    { l: ["b", "c"] },
  ],
  [
    "an item moved here, one removed there",
    { l: ["a", "b", "c"] },
    { l: ["c", "a", "b"] },
    { l: ["a", "c"] },
    { l: ["c", "a"] },
  ],
  [
    "an item moved there, one added here",
    { l: ["a", "b"] },
    { l: ["a", "b", "c"] },
    { l: ["b", "a"] },
    { l: ["b", "c", "a"] },
  ],
  [
    "items added by both in the midst and at the end",
    { l: ["a", "b", "c"] },
    { l: ["1", "a", "2", "3", "b", "c", "4"] },
    { l: ["a", "5", "c", "6"] },
    { l: ["a", "2", "3", "5", "c", "4", "6", "1"] },
  ],
])("joins %s", (_, base, next, current, merged) => {
  expect(mergeChanges(base, next, current)).toEqual({ merged, conflicts: [] });
});

it.each([
  ["a text", { t: { x: "" } }, { t: { x: "mine" } }, { t: { x: "theirs" } }, ["t", "x"]],
  ["an item", { l: [{ n: 1 }] }, { l: [{ n: 2 }] }, { l: [{ n: 3 }] }, ["l"]],
  ["a field that the other removed", { t: "x" }, { t: "mine" }, {}, ["t"]],
])("names %s that both changed", (_, base, next, current, path) => {
  const { merged, conflicts } = mergeChanges(base, next, current);
  // This side's value stays in the result even where it conflicts; only `conflicts` tells of the
  // other one.
  expect(merged).toEqual(next);
  expect(conflicts.map((conflict) => conflict.path)).toEqual([path]);
});

const listOf = (from: number) => Array.from({ length: 75_000 }, (_, at) => from + at);
const recordOf = (value: number) => Object.fromEntries(listOf(0).map((key) => [key, value]));
const nest = (value: unknown) => Array.from({ length: 500 }).reduce((inner) => ({ a: inner }), value);
/**
 * Far longer than the path limit, so the record below it is compared as a whole and gives one
 * conflict. With one for each of its 75,000 fields, the name would be repeated 75,000 times.
 */
const LONG_NAME = "a".repeat(200_000);

it.each([
  ["long lists", [0], listOf(0), listOf(100_000)],
  ["records deep inside", nest({}), nest(recordOf(1)), nest(recordOf(2))],
  ["records with a long name", {}, { [LONG_NAME]: recordOf(1) }, { [LONG_NAME]: recordOf(2) }],
])(
  "compares %s without holding up others",
  (_, base, next, current) => {
    const { conflicts } = mergeChanges({ t: base }, { t: next }, { t: current });
    expect(JSON.stringify(conflicts).length).toBeLessThan(4_000_000);
  },
  10_000,
);
