import { setTimeout as delay } from "node:timers/promises";

/** For work that the user should not be kept waiting by: it goes on after `ms`, and its failure is ignored. */
export async function waitAtMost(ms: number, work: Promise<unknown>): Promise<void> {
  await Promise.race([work.catch(() => {}), delay(ms, undefined, { ref: false })]);
}
