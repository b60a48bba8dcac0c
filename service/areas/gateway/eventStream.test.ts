/*
 * Checks that a failing source of texts rejects the program's read and also stops the keep-alive
 * timer, which would otherwise go on with nobody to end it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { streamTexts } from "./eventStream.ts";

test("a stream whose call can't be booked, as on a full disk, sends no more signs of life", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  async function* fail(): AsyncGenerator<string> {
    yield await Promise.reject(new Error("The disk is full."));
  }
  const stream = streamTexts(fail(), { onStop() {}, keepAlive: ": still working" });
  await expect(stream.getReader().read()).rejects.toThrow("full");
  expect(vi.getTimerCount()).toBe(0);
});
