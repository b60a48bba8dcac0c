/*
 * Reads from an endless generator, which only a limit can end.
 */
import { expect, test } from "vitest";
import { takeWithinLength } from "./takeWithinLength.ts";

test("a list of very many short texts ends too, and closes what it reads from", () => {
  let isClosed = false;
  function* writeForever() {
    try {
      for (;;) yield "a";
    } finally {
      // Leaving a `for...of` early runs this block.
      isClosed = true;
    }
  }
  // The row limit strikes first, at 20,000.
  expect(takeWithinLength(writeForever(), ({ length }) => length, 1_000_000).length).toBeLessThan(50_000);
  expect(isClosed).toBe(true);
});
