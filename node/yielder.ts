/** Long work on the one event loop pauses often enough for the window's calls to come through. */
import { setImmediate as pause, setTimeout as sleep } from "node:timers/promises";

const LONGEST_STRETCH_MS = 10;

/** To be called between two steps of the work: it pauses when the last pause is too long ago. */
export function createYielder(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < LONGEST_STRETCH_MS) return;
    await pause();
    since = performance.now();
  };
}

/** The latest turn of the loop that was given to polite work. */
let turn: Promise<unknown> = Promise.resolve();

/**
 * As `createYielder`, for work that one user can cause without end: it leaves the loop to the others for as long as it has
 * worked itself. Several such works go on in a turn of the loop each: timers that fall due while others run would follow
 * without a pause, and keep everybody's requests waiting for seconds.
 */
export function createPoliteYielder(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    const worked = performance.now() - since;
    if (worked < LONGEST_STRETCH_MS / 2) return;
    await sleep(worked);
    turn = turn.then(() => pause());
    await turn;
    since = performance.now();
  };
}

export async function mapYielding<T, R>(items: readonly T[], work: (item: T) => R): Promise<R[]> {
  const results: R[] = [];
  const yieldIfDue = createYielder();
  for (const item of items) {
    results.push(work(item));
    await yieldIfDue();
  }
  return results;
}
