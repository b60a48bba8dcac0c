/*
 * Applies two people's changes to the same list block in both orders and expects one result, with
 * each writer's item intact.
 */
import { expect, test } from "vitest";
import { applyChange, type BlockChange } from "./whiteboards.ts";

test("what one person changes in an item of a list holds while another writes in the next item", () => {
  const list = {
    ...{ id: "list", type: "bullet", items: ["100 lamps", ""], itemIds: ["1", "2"] },
    letters: { 1: [["ada", 0, 9]] },
  } as const;
  const write = (items: string[], letters: object, seen: object): BlockChange => ({
    type: "object_update",
    object_id: "list",
    data: { ...list, items, letters: { ...list.letters, ...letters } },
    base: { items: list.items, itemIds: list.itemIds, letters: seen },
  });
  // Each entry is a writer, a first letter and a count: the new "2" is letter 9, followed by
  // letters 1 to 8 of the old "100 lamps".
  const adas = [["ada", 9, 1] as const, ["ada", 1, 8] as const];
  const changes = [
    write(["200 lamps", ""], { 1: adas }, list.letters),
    write(["100 lamps", "Oil"], { 2: [["ben", 0, 3]] }, { 2: [] }),
  ];
  for (const inOrder of [changes, changes.toReversed()])
    expect(inOrder.reduce(applyChange, [list])).toMatchObject([{ items: ["200 lamps", "Oil"] }]);
});
