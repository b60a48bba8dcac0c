/** Edits of ordered lists. They return a new list. */

/** Removes the item, or adds it at the end. */
export const toggleItem = <T>(list: readonly T[], item: T): T[] =>
  list.includes(item) ? list.filter((other) => other !== item) : [...list, item];

/** Swaps the item at `index` with its neighbour; at either end nothing changes. */
export function moveItem<T>(list: readonly T[], index: number, step: -1 | 1): T[] {
  const [item, neighbour] = [list[index], list[index + step]];
  if (item === undefined || neighbour === undefined) return [...list];
  return list.with(index, neighbour).with(index + step, item);
}
