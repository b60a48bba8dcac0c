/**
 * The tag that devices of one identity broadcast: anyone without the beacon key sees a random value that
 * changes every quarter of an hour.
 */
import { createHmac, timingSafeEqual } from "node:crypto";
import type { BeaconKey } from "../../core/wsp/engineTypes.ts";

const PERIOD_MS = 15 * 60_000;

function tagOf({ beaconKey }: BeaconKey, period: number): Buffer {
  return createHmac("sha256", beaconKey).update(`corvane-lan-tag-v1:${period}`).digest().subarray(0, 16);
}

export function computeRotatingLanTag(key: BeaconKey, now = Date.now()): Uint8Array {
  return tagOf(key, Math.floor(now / PERIOD_MS));
}

/** Clocks differ: without the neighbouring periods two devices would miss each other at each change. */
export function matchRotatingLanTag(
  tag: Uint8Array | undefined,
  keys: readonly BeaconKey[],
  now = Date.now(),
): boolean {
  if (tag?.length !== 16) return false;
  const period = Math.floor(now / PERIOD_MS);
  return keys.some((key) =>
    [period - 1, period, period + 1].some((near) => timingSafeEqual(tagOf(key, near), tag)),
  );
}
