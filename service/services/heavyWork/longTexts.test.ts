/*
 * Checks that long texts taken out of a value and put back leave it as it was.
 */
import { expect, test } from "vitest";
import { putLongTexts, takeLongTexts } from "./longTexts.ts";

test("long texts leave a value as bytes, and come back to their places letter by letter", async () => {
  const long = `é\0"${"A".repeat(600_000)}`;
  // Builds a new value each time, as taking texts out empties their places in the given one.
  const write = () => ({
    files: [{ name: "a.png", data: long }, { data: `${long}b` }],
    text: `語${long}`,
    none: null,
  });
  const taken = takeLongTexts(write());
  expect(taken.texts.map(({ byteLength }) => byteLength)).toEqual([long.length, long.length + 1]);
  // Only the text with 語 is left inside, as it doesn't fit in Latin-1.
  expect(JSON.stringify(taken.value).length).toBeLessThan(700_000);
  expect(await putLongTexts(taken)).toEqual(write());
  for (const value of [long, null, 3, []]) expect(await putLongTexts(takeLongTexts(value))).toBe(value);
});
