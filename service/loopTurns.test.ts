/*
 * Gives two accounts some use, then lets them and an unused third ask at once. Eve begins
 * immediately, mallory follows as first in the queue, and the next turn goes by least use, so ada
 * is third.
 */
import { expect, test } from "vitest";
import { createLoopTurns } from "./loopTurns.ts";

test("of those who wait, the one who has held the thread least lately comes first, however many the others are", async () => {
  const turns = createLoopTurns();
  const order: string[] = [];
  const ask = async (account: string) => {
    await turns.take(account);
    order.push(account);
  };
  // Spins instead of sleeping, because `count` measures only until the work returns.
  const hold = (ms: number) => {
    for (const until = performance.now() + ms; performance.now() < until; );
  };
  const guests = ["eve", "mallory"];
  for (const guest of guests) turns.count(guest, () => hold(5));
  await Promise.all([...guests, ...guests, ...guests, "ada"].map(ask));
  // The first one found nobody waiting, and each second turn is for whoever came first.
  expect(order.indexOf("ada")).toBeLessThanOrEqual(2);
  expect(order).toHaveLength(7);
});
