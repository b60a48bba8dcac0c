import { expect, test } from "vitest";
import { z } from "zod";
import { parseInput } from "./requests.ts";

test.each([
  ["list", z.array, Array<number>(50_000).fill(1)],
  ["record", (entry: z.ZodType) => z.record(z.string(), entry), Object.fromEntries(Array(50_000).entries())],
])("a %s with very many faults is refused before each has been looked at", (_, schemaOf, list) => {
  let checked = 0;
  const entry = z.preprocess((value) => {
    checked++;
    return value;
  }, z.string());
  expect(() => parseInput(z.object({ list: schemaOf(entry) }), { list })).toThrow();
  expect(checked).toBeLessThan(10);
});

test("a long list without a fault is read to its end", () => {
  const list = Array.from({ length: 50_000 }, String);
  expect(parseInput(z.object({ list: z.array(z.string()) }), { list })).toEqual({ list });
});
