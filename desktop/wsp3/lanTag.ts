/**
 * The tag that devices of one identity broadcast: anyone without the beacon key sees a random value that
 * changes every quarter of an hour.
 */
import { createHmac, timingSafeEqual } from "node:crypto";
import type { BeaconKey } from "#core/wsp/engineTypes.ts";

const PERIOD_MS = 15 * 60_000;

/** A key's latest tags by period: the same three are needed every few seconds. */
const recentTags = new WeakMap<Uint8Array, Map<number, Buffer>>();

function tagOf({ beaconKey }: BeaconKey, period: number): Buffer {
  const tags = recentTags.get(beaconKey) ?? new Map<number, Buffer>();
  const known = tags.get(period);
  if (known) return known;
  if (tags.size > 3) tags.clear();
  const tag = createHmac("sha256", beaconKey).update(`corvane-lan-tag-v1:${period}`).digest().subarray(0, 16);
  recentTags.set(beaconKey, tags.set(period, tag));
  return tag;
}

export function computeRotatingLanTag(key: BeaconKey, now = Date.now()): Uint8Array {
  return Buffer.from(tagOf(key, Math.floor(now / PERIOD_MS)));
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
