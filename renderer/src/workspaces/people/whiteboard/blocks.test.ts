/*
 * Checks how whiteboard blocks are read, placed and drawn, without a session. Untyped input goes
 * through the normaliser against fixed results, while one long-lived reader is compared with a
 * fresh one over the same map during random edits. The placing tests feed `newWhiteboardBlock`,
 * which looks for a free cell, into `spreadPiles`, which shifts blocks that share a place.
 */
import { expect, test } from "vitest";
import * as Y from "yjs";
import { createRandom } from "#common/testing/createRandom.ts";
import {
  BLOCKS_MAX,
  createBlockReader,
  type DesktopWhiteboardBlock,
  newWhiteboardBlock,
  normalizeWhiteboardBlock,
  spreadPiles,
  X_MAX,
  Y_MAX,
} from "./blocks.ts";

test("whatever stands in the document becomes a block that can be drawn, or nothing", () => {
  const block = { id: "a", type: "note", title: "", content: "", x: 24, y: 24 };
  const cases: [unknown, unknown][] = [
    [null, undefined],
    [{ title: "No id" }, undefined],
    [{ id: "a" }, block],
    [
      { id: "a", type: "idea", x: "abc", y: "" },
      { ...block, y: 0 },
    ],
    [
      { id: "a", type: "task", x: 5000, y: -3 },
      { ...block, type: "task", x: 2000, y: 0 },
    ],
    [
      { id: "a".repeat(90), title: "t".repeat(300), content: 7 },
      { ...block, id: "a".repeat(80), title: "t".repeat(255) },
    ],
  ];
  for (const [given, expected] of cases) expect(normalizeWhiteboardBlock(given)).toEqual(expected);
});

test("reading only what has changed gives the same as reading everything", () => {
  const map = new Y.Doc().getMap<string>("blocks");
  const read = createBlockReader(map);
  const everything = () => createBlockReader(map)();

  const random = createRandom(7);
  for (let step = 0; step < 3000; step++) {
    const id = `b${random(700)}`;
    const kind = random(10);
    const place = { x: random(3), y: random(40) };
    if (kind === 0) map.delete(id);
    else if (kind === 1) map.set(id, "not a block");
    else if (kind < 6 && map.has(id)) {
      // Text that is no block is read as `{}`, which has no id and gives undefined, so the entry
      // gets a new place. Otherwise x and y stay, the case in which the reader swaps a block
      // without sorting again.
      const before = normalizeWhiteboardBlock(
        JSON.parse(map.get(id)?.startsWith("{") ? (map.get(id) ?? "") : "{}"),
      );
      map.set(id, JSON.stringify({ ...(before ?? { id, ...place }), title: `${step}` }));
    } else map.set(id, JSON.stringify({ id, title: `${step}`, ...place }));
    if (random(4) === 0) read();
    if (step % 100 === 0) expect(read()).toEqual(everything());
  }
  // The reader takes the first 500 valid blocks in map order and sorts only then.
  expect(read()).toHaveLength(500);
  expect(read()).toEqual(everything());
});

test("notes that two people have added at the same time don't hide each other", () => {
  const before = newWhiteboardBlock("note");
  // Both know only `before` at 24, 24, so both choose the next cell at 296, 24. The later one is
  // drawn at 320, 80.
  const [ada, ben] = [newWhiteboardBlock("note", [before]), newWhiteboardBlock("note", [before])];
  const [first, second, third] = spreadPiles([before, ada, ben]);
  expect([first, second]).toEqual([before, ada].map(({ x, y }) => ({ left: x, top: y })));
  expect(third).not.toEqual(second);
});

test("on a full board every block has a place of its own on the sheet", () => {
  const blocks: DesktopWhiteboardBlock[] = [];
  // Cells have four columns and six rows, with tops from 24 to 1104. After 24 blocks the other 476
  // fall back to 24, 24, onto the first.
  while (blocks.length < BLOCKS_MAX) blocks.push(newWhiteboardBlock("note", blocks));
  const places = spreadPiles(blocks);
  expect(new Set(places.map(({ left, top }) => `${left} ${top}`)).size).toBe(BLOCKS_MAX);
  expect(places.filter(({ left, top }) => left > X_MAX || top > Y_MAX)).toEqual([]);
});
