/*
 * Runs the history on a clock set by hand, so a step ends exactly where the test says.
 */
import { expect, test } from "vitest";
import { createTextHistory } from "./textHistory.ts";

test("what was typed in one go is taken back at once, also when others wrote between its letters", () => {
  let now = 0;
  const history = createTextHistory(() => now);
  history.record("Oil. ", "Oil. T");
  history.record("Oil. T Zinc", "Oil. Ti Zinc");
  history.record("Oil. Ti Zinc.", "Oil. Tin Zinc.");
  // More than the one-second pause, so "Tins" becomes a second step, while the three records
  // before it are one.
  now += 5_000;
  history.record("Oil. Tin Zinc.", "Oil. Tins Zinc.");
  expect(history.undo("Oil. Tins Zinc.")).toBe("Oil. Tin Zinc.");
  expect(history.undo("Oil. Tin Zinc.")).toBe("Oil.  Zinc.");
  expect(history.redo("Oil.  Zinc.")).toBe("Oil. Tin Zinc.");
});
