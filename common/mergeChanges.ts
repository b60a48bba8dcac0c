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

/** Stored records keep no order of their fields, and no field that is undefined. */
const textOf = (value: unknown): string =>
  JSON.stringify(value, (_, inner) =>
    isRecord(inner)
      ? Object.fromEntries(Object.entries(inner).sort(([one], [other]) => (one < other ? -1 : 1)))
      : inner,
  ) ?? "";
const isSame = (one: unknown, other: unknown): boolean => one === other || textOf(one) === textOf(other);

/** Adds, removals and moves of both. Undefined when both changed the same item, or an item stands there twice. */
function mergeLists(base: List, next: List, current: List): unknown[] | undefined {
  const [before, mine, theirs] = [base.map(textOf), next.map(textOf), current.map(textOf)];
  if ([before, mine, theirs].some((list) => new Set(list).size < list.length)) return undefined;
  const without = (list: string[], other: string[]) => list.filter((item) => !other.includes(item));
  const [removedHere, removedThere] = [without(before, mine), without(before, theirs)];
  const isSameItemChanged =
    removedHere.some((item) => removedThere.includes(item)) &&
    without(mine, before).length > 0 &&
    without(theirs, before).length > 0;
  if (isSameItemChanged) return undefined;

  const isMovedHere = !isSame(
    before.filter((item) => mine.includes(item)),
    mine.filter((item) => before.includes(item)),
  );
  const [order, other] = isMovedHere ? [mine, theirs] : [theirs, mine];
  const merged = order.filter((item) => !removedHere.includes(item) && !removedThere.includes(item));
  for (const [at, item] of other.entries())
    if (!merged.includes(item) && !before.includes(item))
      merged.splice(merged.indexOf(other[at - 1] ?? "") + 1 || merged.length, 0, item);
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
  if (isSame(next, base)) return current;
  if (isSame(current, base) || isSame(current, next)) return next;
  if (isRecord(next) && isRecord(current) && (isRecord(base) || base === undefined)) {
    const merged: Record<string, unknown> = {};
    for (const key of new Set([...Object.keys(current), ...Object.keys(next)])) {
      const value = mergeValues([...path, key], [base?.[key], next[key], current[key]], conflicts);
      if (value !== undefined) merged[key] = value;
    }
    return merged;
  }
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
