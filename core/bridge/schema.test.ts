/*
 * Tests the validator in two ways. A table pins the exact messages, paths and order of issues for
 * chosen edge cases, and a property test compares bare verdicts with Ajv over random schemas and
 * values. For the latter, each random shape is built twice from the same draws, once as a node and
 * once as JSON Schema. Two smaller tests cover the identity of accepted values and the order in
 * which fields are visited.
 */
import Ajv from "ajv";
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  array,
  boolean,
  jsonObject,
  literal,
  number,
  object,
  optional,
  type SchemaNode,
  string,
  text,
  validate,
  walkFields,
} from "./schema.ts";

/**
 * Flattens a result to "path: message" lines. An accepted value gives an empty list, which is how
 * the table expresses success.
 */
const issuesOf = (schema: SchemaNode | null, value: unknown) => {
  const result = validate(schema, value);
  return result.ok ? [] : result.errors.map(({ path, message }) => `${path}: ${message}`);
};

const state = literal("synced", "syncing", "offline");
const row = object({ id: text(1), canvas: optional(object({ x: number() })) });

// Two bounds need counting. Each emoji takes two UTF-16 units, so three make 6, which passes a
// limit of 6 and fails one of 5. The JSON text `{"a":""}` has 8 characters, so a filling of 65,536
// - 8 lands exactly on the limit, and one more character exceeds it.
test.each<[string, SchemaNode | null, unknown, string[]]>([
  ["no payload", null, undefined, []],
  ["null for no payload", null, null, ["$: expected no payload"]],
  ["an empty record for no payload", null, {}, ["$: expected no payload"]],
  ["an empty text", text(1), "", ["$: expected string with length >= 1"]],
  ["a text counted in UTF-16 units", text(0, 5), "😀😀😀", ["$: expected string with length <= 5"]],
  ["a text at its bound", text(0, 6), "😀😀😀", []],
  ["not-a-number", number(), Number.NaN, ["$: expected number, got number"]],
  ["infinity", number(), Number.POSITIVE_INFINITY, []],
  ["a text for a boolean", boolean(), "true", ["$: expected boolean, got string"]],
  ["a foreign value", state, "paused", ['$: expected one of ["synced","syncing","offline"], got "paused"']],
  ["an absent value", state, undefined, ['$: expected one of ["synced","syncing","offline"], got undefined']],
  ["a value without JSON text", state, 1n, ['$: expected one of ["synced","syncing","offline"], got bigint']],
  ["null for a record", row, null, ["$: expected object, got null"]],
  ["a list for a record", row, [], ["$: expected object, got array"]],
  [
    "missing before unexpected fields, those in their own order",
    row,
    { zeta: 1, alpha: 2 },
    ["$.id: missing required field", "$.zeta: unexpected field", "$.alpha: unexpected field"],
  ],
  ["a required field without value", row, { id: undefined }, ["$.id: expected string, got undefined"]],
  ["an optional field without value", row, { id: "a", canvas: undefined }, []],
  ["an inherited field", object({ toString: text() }), {}, ["$.toString: missing required field"]],
  [
    "a nested fault",
    object({ entries: array(row) }),
    { entries: [{ id: "a", canvas: { x: "1" } }] },
    ["$.entries[0].canvas.x: expected number, got string"],
  ],
  ["too many items, unseen", array(text(), { maxLength: 1 }), [1, 2], ["$: expected array with length <= 1"]],
  ["too few items", array(text(), { minLength: 1 }), [], ["$: expected array with length >= 1"]],
  ["a free record at its bound", jsonObject(), { a: "x".repeat(65_536 - 8) }, []],
  [
    "a free record over its bound",
    jsonObject(),
    { a: "x".repeat(65_536 - 7) },
    ["$: expected JSON object of at most 65536 characters"],
  ],
  [
    "a free record without JSON text",
    jsonObject({ maxBytes: 9 }),
    { a: 1n },
    ["$: expected JSON object of at most 9 characters"],
  ],
])("%s", (_what, schema, value, issues) => {
  expect(issuesOf(schema, value)).toEqual(issues);
});

test("an accepted value is the given one, not a copy", () => {
  const value = { id: "a" };
  const result = validate(row, value);
  // `toBe` compares identity, so an equal copy would fail. Callers that change the accepted value
  // change the one they passed in.
  expect(result.ok && result.value).toBe(value);
});

test("fields are visited before what they hold, items are no fields", () => {
  const names: string[] = [];
  // The walk goes depth first: `rows` leads through its items to `id`, `canvas` and `x` before
  // `last` comes up. The array's items add no name of their own.
  walkFields(object({ rows: array(row), last: text() }), (name) => names.push(name));
  expect(names).toEqual(["rows", "id", "canvas", "x", "last"]);
});

/** A shape twice: as a node and as JSON Schema. */
type Pair = [node: SchemaNode, json: object];

/**
 * The upper bound is drawn as an addition to the lower one, so it can't fall below it: 2 and 3
 * give lengths from 2 to 5. `maxDepth` keeps the recursion through `tie` from growing without end.
 */
const pairs = fc.letrec<{ shape: Pair }>((tie) => ({
  shape: fc.oneof(
    { maxDepth: 3 },
    fc
      .tuple(fc.nat(3), fc.nat(5))
      .map(
        ([min, more]): Pair => [
          string({ minLength: min, maxLength: min + more }),
          { type: "string", minLength: min, maxLength: min + more },
        ],
      ),
    fc.constant<Pair>([number(), { type: "number" }]),
    fc.constant<Pair>([boolean(), { type: "boolean" }]),
    fc.constant<Pair>([literal("a", "b"), { enum: ["a", "b"] }]),
    fc
      .tuple(tie("shape"), fc.nat(3))
      .map(
        ([[node, json], max]): Pair => [
          array(node, { maxLength: max }),
          { type: "array", items: json, maxItems: max },
        ],
      ),
    fc
      .dictionary(fc.constantFrom("a", "b", "c"), fc.tuple(tie("shape"), fc.boolean()))
      .map((fields): Pair => {
        // Each field holds a pair and a flag. With the flag set, the node is wrapped in `optional`
        // and the name is left out of `required`, so both forms express the same rule.
        const entries = Object.entries(fields);
        return [
          object(
            Object.fromEntries(entries.map(([name, [[node], may]]) => [name, may ? optional(node) : node])),
          ),
          {
            type: "object",
            properties: Object.fromEntries(entries.map(([name, [[, json]]]) => [name, json])),
            required: entries.filter(([, [, may]]) => !may).map(([name]) => name),
            additionalProperties: false,
          },
        ];
      }),
  ),
}));

/**
 * Keys and literals come from the same small set as in the shapes, so that matches are frequent.
 * The texts are plain ASCII, because JSON Schema counts code points while `text` counts UTF-16
 * units, and an emoji would make the two disagree.
 */
const values = fc.letrec((tie) => ({
  value: fc.oneof(
    { maxDepth: 3 },
    fc.constantFrom("", "a", "b", "abcd", 0, 1.5, true, null),
    fc.array(tie("value"), { maxLength: 4 }),
    fc.dictionary(fc.constantFrom("a", "b", "c"), tie("value")),
  ),
}));

test("its verdicts are those of JSON Schema", () => {
  const ajv = new Ajv({ strict: false });
  fc.assert(
    fc.property(
      pairs.shape,
      fc.array(values.value, { minLength: 1, maxLength: 8 }),
      ([node, json], given) => {
        // Compiled once per shape and then used for up to 8 values. Only acceptance is compared,
        // as the two word their errors differently.
        const accepts = ajv.compile(json);
        for (const value of given) expect(validate(node, value).ok).toBe(accepts(value));
      },
    ),
    { numRuns: 300 },
  );
});
