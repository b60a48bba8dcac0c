/** Puts the messages of a conversation tree into reading order, with all its branches. */
import { asRecord, isRecord } from "#common/normalise.ts";
import { type Item, itemOf } from "./shapes.ts";

interface Place {
  time: number;
  depth: number;
}

/**
 * An answer's time is often a little earlier than its question's. So a node sorts at the later of its own time and
 * its parent's, then by depth, then in file order.
 */
export function messagesInOrder(mapping: unknown, timeOf: (message: Item) => number): Item[] {
  const nodes = new Map(Object.entries(asRecord(mapping)).map(([id, node]) => [id, itemOf(node)]));
  const places = new Map<Item, Place>();

  for (const start of nodes.values()) {
    // A set, because a damaged export can name a node as its own ancestor.
    const unplaced = new Set<Item>();
    let node: Item | undefined = start;
    while (node && !places.has(node) && !unplaced.has(node)) {
      unplaced.add(node);
      node = nodes.get(String(node.parent));
    }
    let place = (node && places.get(node)) ?? { time: 0, depth: 0 };
    for (const child of [...unplaced].reverse()) {
      place = { time: Math.max(place.time, timeOf(asRecord(child.message)) || 0), depth: place.depth + 1 };
      places.set(child, place);
    }
  }

  return [...nodes.values()]
    .map((node) => ({ message: node.message, place: places.get(node) as Place }))
    .sort((a, b) => a.place.time - b.place.time || a.place.depth - b.place.depth)
    .map(({ message }) => message)
    .filter(isRecord);
}
