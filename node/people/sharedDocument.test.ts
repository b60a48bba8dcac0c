/*
 * Runs `compact` and `isUpdate` on updates made by real Yjs documents.
 */
import { expect, test, vi } from "vitest";
import * as Y from "yjs";
import { compact, isUpdate } from "./sharedDocument.ts";

test("changes and deletions that wait for an earlier change are kept, in pieces of the given size", () => {
  const author = new Y.Doc();
  const blocks = author.getMap("blocks");
  const updates: Uint8Array[] = [];
  author.on("update", (update) => updates.push(update));
  for (let at = 0; at < 200; at++) blocks.set(`${at}`, "note");
  for (let at = 0; at < 200; at += 2) blocks.delete(`${at}`);

  // Without the first update, all others wait for a change that is missing, which `compact` must
  // not lose.
  const pieces = compact(updates.slice(1), 200);
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(200);
  const reader = new Y.Doc();
  // The missing update comes last, so the pieces have to wait in the reader too.
  for (const update of [...pieces, ...updates.slice(0, 1)]) Y.applyUpdate(reader, update);
  expect(reader.getMap("blocks").toJSON()).toEqual(blocks.toJSON());
});

test("an update with documents in it is refused before one is made", () => {
  const outer = new Y.Doc();
  outer.getMap("blocks").set("note", "Oil lamps");
  expect(isUpdate(Y.encodeStateAsUpdate(outer))).toBe(true);
  for (const at of [1, 2, 3]) outer.getMap("blocks").set(`${at}`, new Y.Doc());
  const update = Y.encodeStateAsUpdate(outer);

  // A Yjs document registers a listener when it is constructed, so a call of `on` would reveal
  // that one was made while decoding.
  const listen = vi.spyOn(Y.Doc.prototype, "on");
  expect(isUpdate(update)).toBe(false);
  expect(listen, "each document listens to itself").not.toHaveBeenCalled();
});
