/**
 * Joins two people's changes of one record. Whoever saves sends what they saw when they began (`base`) beside what they
 * want (`next`); `current` is what has been saved meanwhile. Changes of different fields both hold.
 */
import { isRecord } from "./normalise.ts";

export interface Conflict {
  path: string[];
  mine: unknown;
  theirs: unknown;
}

type List = readonly unknown[];

/** In characters. Each conflict names its path, so what lies deeper is compared as a whole. */
const LONGEST_PATH = 100;

/** Stored records keep no order of their fields, and no field that is undefined. */
function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, at) => isSame(item, other[at]));
  if (!isRecord(one) || !isRecord(other)) return false;
  const fields = new Set([...Object.keys(one), ...Object.keys(other)]);
  return [...fields].every((key) => isSame(one[key], other[key]));
}

/** One name for all that `isSame` holds for one. Most lists hold plain values, for which the order costs too much. */
const nameOf = (value: unknown): unknown => {
  if (typeof value === "string") return JSON.stringify(value);
  if (typeof value !== "object") return value;
  return JSON.stringify(value, (_, inner) =>
    isRecord(inner)
      ? Object.fromEntries(Object.entries(inner).sort(([one], [other]) => (one < other ? -1 : 1)))
      : inner,
  );
};

/** Adds, removals and moves of both. Undefined when both changed the same item, or an item stands there twice. */
function mergeLists(base: List, next: List, current: List): unknown[] | undefined {
  const [before, mine, theirs] = [base.map(nameOf), next.map(nameOf), current.map(nameOf)];
  // A request may bring lists of 100,000 items, so they are searched as sets.
  const [stood, here, there] = [new Set(before), new Set(mine), new Set(theirs)];
  if (stood.size < before.length || here.size < mine.length || there.size < theirs.length) return undefined;
  const isNew = (item: unknown) => !stood.has(item);
  const isKept = (item: unknown) => isNew(item) || (here.has(item) && there.has(item));
  const isSameItemChanged =
    before.some((item) => !here.has(item) && !there.has(item)) && mine.some(isNew) && theirs.some(isNew);
  if (isSameItemChanged) return undefined;

  const isMovedHere = !isSame(
    before.filter((item) => here.has(item)),
    mine.filter((item) => stood.has(item)),
  );
  const [order, other] = isMovedHere ? [mine, theirs] : [theirs, mine];
  /** Each item with those that the other side added right behind it. */
  const groups = new Map(order.filter(isKept).map((item) => [item, [item]]));
  const end: unknown[] = [];
  let group = end;
  for (const item of other) {
    const next = isKept(item) ? groups.get(item) : end;
    if (next) group = next;
    else group.push(item);
  }
  const merged = [...groups.values(), end].flat();
  const items = new Map([
    ...next.map((item, at) => [mine[at], item] as const),
    ...current.map((item, at) => [theirs[at], item] as const),
  ]);
  return merged.map((item) => items.get(item));
}

function mergeValues(
  path: string[],
  [base, next, current]: [unknown, unknown, unknown],
  conflicts: Conflict[],
): unknown {
  // Records come first: `isSame` reads all that lies within, and would do so again at each level.
  if (
    isRecord(next) &&
    isRecord(current) &&
    (isRecord(base) || base === undefined) &&
    path.join("/").length <= LONGEST_PATH
  ) {
    const merged: Record<string, unknown> = {};
    for (const key of new Set([...Object.keys(next), ...Object.keys(current)])) {
      const value = mergeValues([...path, key], [base?.[key], next[key], current[key]], conflicts);
      if (value !== undefined) merged[key] = value;
    }
    return merged;
  }
  if (isSame(next, base)) return current;
  if (isSame(current, base) || isSame(current, next)) return next;
  if (Array.isArray(next) && Array.isArray(current) && Array.isArray(base)) {
    const merged = mergeLists(base, next, current);
    if (merged) return merged;
  }
  conflicts.push({ path, mine: next, theirs: current });
  return next;
}

/**
 * The fields of `next` as they are to be stored. Where both changed the same one, `merged` has this side's value, and
 * `conflicts` says so.
 */
export function mergeChanges<T extends object>(
  base: object,
  next: T,
  current: object,
): { merged: T; conflicts: Conflict[] } {
  const conflicts: Conflict[] = [];
  const [before, now]: Record<string, unknown>[] = [{ ...base }, { ...current }];
  const merged = Object.fromEntries(
    Object.entries(next).map(([key, value]) => [
      key,
      mergeValues([key], [before?.[key], value, now?.[key]], conflicts),
    ]),
  );
  return { merged: merged as T, conflicts };
}
