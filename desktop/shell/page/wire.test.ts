/*
 * Checks that unpacking a packed value gives what `structuredClone` gives, over random values, an
 * own `__proto__` field and values that must be refused.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { createWire } from "./wire.ts";

const { pack, unpack } = createWire();

test("gives back what a structured copy gives", () => {
  const value = fc.anything({
    withBigInt: true,
    withDate: true,
    withMap: true,
    withSet: true,
    withSparseArray: false,
    withNullPrototype: false,
  });
  fc.assert(
    fc.property(value, (original) => {
      expect(unpack(pack(original))).toStrictEqual(structuredClone(original));
    }),
    { numRuns: 2_000 },
  );
});

test("keeps an own field named __proto__ a field", () => {
  // `JSON.parse` makes `__proto__` an own field, where an object literal would set the prototype.
  // The `$` field also looks like the wire's own mark.
  const original = JSON.parse('{ "__proto__": { "admin": true }, "$": "n" }');
  const copy = unpack(pack(original)) as Record<string, unknown>;
  expect(Object.entries(copy)).toEqual(Object.entries(original));
  expect(copy.admin).toBeUndefined();
});

test("refuses what has no copy", () => {
  const circle: unknown[] = [];
  circle.push(circle);
  for (const value of [() => 1, Symbol("s"), { deep: [circle] }])
    expect(() => pack(value)).toThrow(TypeError);
  // Twice side by side is no circle.
  const shared = { a: 1 };
  expect(unpack(pack([shared, shared]))).toEqual([shared, shared]);
});
