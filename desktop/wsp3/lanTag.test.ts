/*
 * Checks when a broadcast tag changes, how far apart two clocks may be, and that other keys or
 * malformed tags do not match.
 */
import { expect, test } from "vitest";
import { computeRotatingLanTag, matchRotatingLanTag } from "./lanTag.ts";

test("a tag changes every quarter of an hour and is known to key holders whose clocks are close", () => {
  const key = { beaconKey: new Uint8Array(32).fill(3) };
  const other = { beaconKey: new Uint8Array(32).fill(4) };
  const minute = 60_000;
  // Minute 14 lies in period 0. Minute 29 is in period 1, a neighbour, and still matches; minute
  // 30 begins period 2, which accepts 1 to 3 only.
  const tag = computeRotatingLanTag(key, 14 * minute);
  expect(computeRotatingLanTag(key, 15 * minute)).not.toEqual(tag);
  const known = (now: number, keys = [other, key], bytes: Uint8Array | undefined = tag) =>
    matchRotatingLanTag(bytes, keys, now);
  expect([known(0), known(16 * minute), known(29 * minute)]).toEqual([true, true, true]);
  expect([known(30 * minute), known(0, [other]), known(0, [])]).toEqual([false, false, false]);
  // Lengths 0, 15 and 64: timingSafeEqual throws on unequal lengths, so these must be turned away
  // before it is called.
  for (const bytes of [new Uint8Array(0), tag.subarray(1), new Uint8Array(64)])
    expect(known(0, [key], bytes)).toBe(false);
});
