/*
 * Feeds a thousand events, each with one invented field, through the merging of counts, and checks
 * that the result stays small and current.
 */
import { expect, test } from "vitest";
import { mergeCounts } from "./counts.ts";

test("a stream that names a new field in each event makes the counts no longer, and what is known goes on", () => {
  let counts = {};
  for (let at = 0; at < 1_000; at++)
    counts = mergeCounts(counts, { usage: { output_tokens: at, [`made-up-${at}`]: at } });
  expect(counts).toMatchObject({ usage: { output_tokens: 999 } });
  expect(JSON.stringify(counts).length).toBeLessThan(5_000);
});
