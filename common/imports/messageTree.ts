/** Puts the messages of a conversation that is kept as a tree into reading order. */
import { asRecord, isRecord } from "../normalise.ts";
import { type Item, nodesOf, type ReadOptions } from "./conversation.ts";

interface Place {
  time: number;
  depth: number;
}

/**
 * All branches. An answer's time is often a little earlier than its question's, so a node sorts at the later of its
 * own time and its parent's, then by depth, then in file order.
 */
function allMessages(nodes: ReadonlyMap<string, Item>, timeOf: (message: Item) => number): Item[] {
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
    .map((node) => ({ node, place: places.get(node) as Place }))
    .sort((a, b) => a.place.time - b.place.time || a.place.depth - b.place.depth)
    .map(({ node }) => node);
}

/** The branch that the user saw last, from its root on. */
function lastBranch(nodes: ReadonlyMap<string, Item>, current: unknown): Item[] {
  // New exports name a node's parent, but not its children.
  const parents = new Set([...nodes.values()].map(({ parent }) => parent));
  const leaf = nodes.get(String(current)) ?? [...nodes].findLast(([id]) => !parents.has(id))?.[1];
  const branch = new Set<Item>();
  for (let node = leaf; node && !branch.has(node); node = nodes.get(String(node.parent))) branch.add(node);
  return [...branch].reverse();
}

export function messagesInOrder(
  { mapping, current_node }: Item,
  timeOf: (message: Item) => number,
  { branches = "all" }: ReadOptions = {},
): Item[] {
  const nodes = nodesOf(mapping);
  const ordered = branches === "last" ? lastBranch(nodes, current_node) : allMessages(nodes, timeOf);
  return ordered.map(({ message }) => message).filter(isRecord);
}
