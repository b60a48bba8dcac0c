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
const textOf = (value: unknown): string =>
  JSON.stringify(value, (_, inner) =>
    isRecord(inner)
      ? Object.fromEntries(Object.entries(inner).sort(([one], [other]) => (one < other ? -1 : 1)))
      : inner,
  ) ?? "";
const isSame = (one: unknown, other: unknown): boolean => one === other || textOf(one) === textOf(other);

/** What `others` lacks. A request may bring lists of 100,000 items, so they are searched as a set. */
function without(list: readonly string[], others: readonly string[]): string[] {
  const known = new Set(others);
  return list.filter((item) => !known.has(item));
}

/** Adds, removals and moves of both. Undefined when both changed the same item, or an item stands there twice. */
function mergeLists(base: List, next: List, current: List): unknown[] | undefined {
  const [before, mine, theirs] = [base.map(textOf), next.map(textOf), current.map(textOf)];
  if ([before, mine, theirs].some((list) => new Set(list).size < list.length)) return undefined;
  const [removedHere, removedThere] = [without(before, mine), without(before, theirs)];
  const isSameItemChanged =
    without(removedHere, removedThere).length < removedHere.length &&
    without(mine, before).length > 0 &&
    without(theirs, before).length > 0;
  if (isSameItemChanged) return undefined;

  const isMovedHere = !isSame(without(before, removedHere), without(mine, without(mine, before)));
  const [order, other] = isMovedHere ? [mine, theirs] : [theirs, mine];
  const kept = without(order, [...removedHere, ...removedThere]);
  /** Each item with those that the other side added right behind it. */
  const groups = new Map(kept.map((item) => [item, [item]]));
  const removed = new Set(without(before, kept));
  const end: string[] = [];
  let group = end;
  for (const item of other) {
    const next = removed.has(item) ? end : groups.get(item);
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
