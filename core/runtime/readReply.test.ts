/*
 * Runs `readShape` over a small schema that has a field of each common kind, required and
 * optional. The table compares whole results, from fitting values to none at all; the two tests
 * after it cover lists with unreadable items and fields with a reader of their own.
 */
import { expect, test } from "vitest";
import { array, boolean, literal, number, object, optional, text } from "../bridge/schema.ts";
import { readShape } from "./readReply.ts";

const goose = object({
  name: text(1, 5),
  weight: number(),
  tame: boolean(),
  friends: array(text(1, 3), { maxLength: 2 }),
  home: literal("lake", "farm"),
  ring: optional(text(1, 5)),
  fed: optional(boolean()),
  nest: optional(object({ eggs: number() })),
});
/**
 * What the required fields become when nothing usable is given. The optional ones are absent.
 */
const nothing = { name: "", weight: 0, tame: false, friends: [], home: "lake" };
const sound = { name: "Akka", weight: 2.5, tame: true, friends: ["Ada"], home: "farm", nest: { eggs: 3 } };

// In "too much of everything" the list is cut to two items first, so "Kaksi" is never read; then
// "" drops out and "Yksi" is cut to "Yks". "Akka " keeps its space, as `readShape` doesn't trim.
test.each<[string, unknown, object]>([
  ["what fits stays as it is", sound, sound],
  ["nothing", null, nothing],
  [
    "other kinds of values",
    { name: 7, weight: "7", tame: "yes", friends: "Ada", home: "moon", ring: 7, fed: 1, nest: [] },
    nothing,
  ],
  [
    "too much of everything",
    { name: "Akka of K", weight: -1, friends: ["", "Yksi", "Kaksi"], wings: 2 },
    { ...nothing, name: "Akka ", friends: ["Yks"] },
  ],
  ["optional fields that say nothing", { ring: "", fed: false, nest: {} }, { ...nothing, nest: { eggs: 0 } }],
])("%s", (_, given, expected) => {
  expect(readShape(goose, given, { home: "lake" })).toEqual(expected);
});

test("a list leaves out what can't be read; alone it is refused", () => {
  const given = { geese: [{ home: "moon" }, { home: "farm" }] };
  expect(readShape(object({ geese: array(goose) }), given).geese).toMatchObject([{ home: "farm" }]);
  expect(() => readShape(goose, given.geese[0])).toThrow("could not be read");
});

test("a field's own reader sees the fields beside it", () => {
  const given = { home: "farm", friends: ["Ada"] };
  const read = readShape(goose, given, { name: (name, { home }) => String(name ?? home), home: "lake" });
  expect(read).toMatchObject({ name: "farm", friends: ["Ada"] });
});
