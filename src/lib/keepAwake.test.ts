/*
 * Runs keepAwake against a fake wake lock, from the first request through a visibility change to
 * the release.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { keepAwake } from "./keepAwake.ts";

test("the screen stays on while an answer is awaited, also after a look at another page", async () => {
  const release = vi.fn(async () => {});
  const request = vi.fn(async () => ({ release }));
  vi.stubGlobal("navigator", { wakeLock: { request } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const allowSleep = keepAwake();
  expect(request).toHaveBeenCalledWith("screen");
  request.mockClear();
  document.dispatchEvent(new Event("visibilitychange"));
  expect(request).toHaveBeenCalled();
  expect(release).not.toHaveBeenCalled();
  allowSleep();
  // The release hangs on the lock's promise and so happens after allowSleep has returned, hence
  // the polling.
  await expect.poll(() => release).toHaveBeenCalled();
});
