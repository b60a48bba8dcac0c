/*
 * Runs the status follower against a fake bridge and a fake clock, counting how often it calls its
 * reader when changes overlap, the daemon stays away or the following ends.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { followDaemonStatus } from "./daemonStatus.ts";

function follow(answer: () => Promise<boolean>) {
  vi.useFakeTimers();
  const fake = createFakeBridge();
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const read = vi.fn(answer);
  // Reads at once and sets timers, so the fake clock must already run.
  const stop = followDaemonStatus(read);
  onTestFinished(() => {
    stop();
    vi.useRealTimers();
    Reflect.deleteProperty(globalThis, "corvaneDesktop");
  });
  return { read, stop, change: () => fake.emit("system.statusChanged", {}) };
}

test("changes during a reading are followed by one more, and none after the end", async () => {
  const { read, stop, change } = follow(() => new Promise((resolve) => setTimeout(resolve, 100, true)));
  change();
  change();
  await vi.advanceTimersByTimeAsync(1_000);
  // Both changes fell into the first 100 ms reading and only marked it stale, so one more covers
  // them.
  expect(read).toHaveBeenCalledTimes(2);
  change();
  stop();
  await vi.advanceTimersByTimeAsync(600_000);
  // The third reading began inside `change()`, before `stop()`; once finished, it sets no timer.
  expect(read).toHaveBeenCalledTimes(3);
});

test.each([
  ["answers is asked once", async () => true, 1],
  ["is away is asked every five seconds", async () => false, 13],
  ["fails is asked every five seconds", () => Promise.reject(new Error("gone")), 13],
])("in a minute, a daemon that %s", async (_, answer, calls) => {
  const { read } = follow(answer);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).toHaveBeenCalledTimes(calls);
});
