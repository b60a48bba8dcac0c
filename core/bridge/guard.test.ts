/*
 * Checks the walk that stops secrets and raw bytes in values, and the search for forbidden names
 * in source text. Values are tried through `assertNoForbiddenShapes`, whose message must give the
 * path and the reason; the text search must give exact places.
 */
import { expect, test } from "vitest";
import { assertNoForbiddenShapes, sourceGrep } from "./guard.ts";

const circle: Record<string, unknown> = {};
circle.self = circle;
let deep: unknown = 1;
// Far deeper than the guard's limit of 500, so the walk must stop there with its own error and not
// run on until the stack overflows.
for (let level = 0; level < 100_000; level++) deep = [deep];

test.each<[string, unknown, string]>([
  [
    "a field in a list",
    { items: [{ contentKey: "" }] },
    '$.items[0].contentKey: field name "contentKey" must never cross the bridge',
  ],
  ["a field without value", { mnemonic: null }, "$.mnemonic: field name"],
  ["bytes", new Uint8Array(0), "$: raw byte buffer is never allowed across the bridge"],
  ["other binary views", { a: new DataView(new ArrayBuffer(1)) }, "$.a: raw byte buffer"],
  ["a bare buffer", [new ArrayBuffer(0)], "$[0]: raw byte buffer"],
  ["what lies inside a map", new Map([["privateKey", 1]]), "$: only records and lists"],
  ["the first of two", { a: Buffer.from("a"), privateKey: 1 }, "$.a: raw byte buffer"],
  ["a value that contains itself", circle, "$.self.self"],
  ["a value without end", deep, "nested too deeply"],
])("refuses %s", (_what, value, message) => {
  // `toThrow` looks for a part of the message, so the common beginning and the row's own part are
  // checked separately.
  expect(() => assertNoForbiddenShapes(value)).toThrow(`forbidden shape at `);
  expect(() => assertNoForbiddenShapes(value)).toThrow(message);
});

test("lets longer names, texts and plain values pass", () => {
  // Names must match exactly and in case, and a forbidden name as a value is harmless. The date
  // passes because it has no keys of its own.
  const value = {
    recoveryPhraseIssued: true,
    candidateRecoveryPhrase: "privateKey",
    phraseWords: [],
    PrivateKey: 1,
    nothing: undefined,
    when: new Date(),
  };
  expect(() => assertNoForbiddenShapes(value)).not.toThrow();
  // A caller's list replaces the default names, and its path replaces the leading "$".
  expect(() => assertNoForbiddenShapes(value, "$.a", ["when"])).toThrow("$.a.when");
});

test("finds fields that a text declares, not mentions of them", () => {
  const text = [
    "// the mnemonic stays here, as does contentKey_2: and recoveryPhraseIssued:",
    'const a = { "mnemonic" : 1, contentKey: 2, privateKey: 3 };',
  ].join("\n");
  // Within a line the places follow the order of the forbidden names, not the columns, so 44 comes
  // before 14. Columns count from 1 and point at the name, after any quote.
  expect(sourceGrep(text)).toEqual([
    { line: 2, column: 44, name: "privateKey" },
    { line: 2, column: 29, name: "contentKey" },
    { line: 2, column: 14, name: "mnemonic" },
  ]);
});
