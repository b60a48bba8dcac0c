import { expect, test } from "vitest";
import * as Y from "yjs";
import { compact } from "./sharedDocument.ts";

test("changes and deletions that wait for an earlier change are kept, in pieces of the given size", () => {
  const author = new Y.Doc();
  const blocks = author.getMap("blocks");
  const updates: Uint8Array[] = [];
  author.on("update", (update) => updates.push(update));
  for (let at = 0; at < 200; at++) blocks.set(`${at}`, "note");
  for (let at = 0; at < 200; at += 2) blocks.delete(`${at}`);

  const pieces = compact(updates.slice(1), 200);
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(200);
  const reader = new Y.Doc();
  for (const update of [...pieces, ...updates.slice(0, 1)]) Y.applyUpdate(reader, update);
  expect(reader.getMap("blocks").toJSON()).toEqual(blocks.toJSON());
});
