/*
 * Checks the edits against results known beforehand: random pairs must be rebuilt from their edits
 * and merge with an unchanged side, and fixed pairs mark the caret's places with a bar.
 */
import { expect, test } from "vitest";
import { createRandom } from "#common/testing/createRandom.ts";
import { listEdits, mergeEdits, movePlace } from "./edits.ts";

test("edits lead from one text to the other, whatever both are", () => {
  const random = createRandom(7);
  // Both emoji begin with the same surrogate, so a comparison by code units can stop inside one.
  const write = () => Array.from({ length: random(14) }, () => ["a", "b", "🌊", "🌅"][random(4)]).join("");
  for (let round = 0; round < 3_000; round++) {
    const [from, to] = [write(), write()];
    const edits = listEdits(from, to);
    let text = from;
    // Last edit first, as an exchange that changes the length would shift the places behind it.
    for (const { start, end, toStart, toEnd } of edits.toReversed())
      text = text.slice(0, start) + to.slice(toStart, toEnd) + text.slice(end);
    expect(text, `${from} to ${to}`).toBe(to);
    expect(mergeEdits(from, [to, from])).toBe(to);
    expect(mergeEdits(from, [from, to])).toBe(to);
  }
});

test.each([
  ["a caret keeps its place among several changes", "top|middle", "the top|middle and end"],
  ["behind its word while somebody adds right there", "oil|", "oil| lamps"],
])("%s", (_, from, to) => {
  expect(movePlace(from.indexOf("|"), from.replace("|", ""), to.replace("|", ""))).toBe(to.indexOf("|"));
});
