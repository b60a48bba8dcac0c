/*
 * Checks that squeezing one's own unsent changes leaves out another's large change that still
 * lacks its predecessor, and that this change goes on waiting in the document.
 */
import { expect, test } from "vitest";
import * as Y from "yjs";
import { createUnsent } from "./unsent.ts";

test("another's change that still waits for an earlier one is not sent along with one's own", () => {
  const other = new Y.Doc();
  other.getMap("blocks").set("never arrives", "");
  const skipped = Y.encodeStateVector(other);
  other.getMap("blocks").set("waits", "x".repeat(1_000_000));
  const document = new Y.Doc();
  Y.applyUpdate(document, Y.encodeStateAsUpdate(other, skipped));

  const unsent = createUnsent(document);
  document.on("update", unsent.add);
  // Each update slightly exceeds 20,000 bytes, so the twentieth passes 400,000 and sets off the
  // squeeze.
  for (let press = 0; press < 21; press++) document.getMap("blocks").set("own", "x".repeat(20_000));
  expect(unsent.next()?.length).toBeLessThan(30_000);
  expect(document.store.pendingStructs).not.toBeNull();
});
