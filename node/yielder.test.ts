/*
 * Five polite works run side by side, and a counter set back at each turn of the loop shows how
 * many stretches of work fell between two turns.
 */
import { setImmediate as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { createPoliteYielder } from "./yielder.ts";

test("between two stretches of polite work the loop turns, however many such works there are", async () => {
  let [stretches, most, underWay] = [0, 0, 5];
  async function work() {
    const yieldIfDue = createPoliteYielder();
    for (let step = 0; step < 20; step++) {
      most = Math.max(most, ++stretches);
      // Six milliseconds exceed half the longest stretch of ten, so each step brings on a pause.
      const end = performance.now() + 6;
      while (performance.now() < end);
      await yieldIfDue();
    }
    underWay--;
  }
  const works = Array.from({ length: underWay }, () => work());
  // All begin at once.
  [stretches, most] = [0, 0];
  while (underWay > 0) {
    await pause();
    stretches = 0;
  }
  await Promise.all(works);
  expect(most).toBeLessThanOrEqual(2);
});
