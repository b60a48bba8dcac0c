/*
 * Drives the settings' polling on a fake clock: a reading starts it, and calls to the faked `ask`
 * show when it ends.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createDaemonSharedSettings } from "./sharedSettings.ts";

test("the shared settings are watched for six minutes after a reading, and a computer's sleep does not count", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const state = { strategy: "auto", revision: 1 };
  const ask = vi.fn(async () => ({ state }));
  const settings = createDaemonSharedSettings({
    documents: { get: (_name: string, fallback: unknown) => fallback },
    session: { onChange: () => () => {} },
    accountService: { ask },
    choicesSync: { followsAccount: async () => true, refresh: async () => {} },
    now: () => Date.now(),
  } as unknown as Parameters<typeof createDaemonSharedSettings>[0]);
  await settings.read();
  const heard = vi.fn();
  settings.onChange(heard);

  // Moves the clock an hour without firing a timer, as sleep does, so none of the 24 looks is
  // spent.
  vi.setSystemTime(Date.now() + 3_600_000);
  state.revision = 2;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(heard).toHaveBeenCalledOnce();

  // One look is behind; these 24 ticks make the other 23 and then stop the interval.
  await vi.advanceTimersByTimeAsync(6 * 60_000);
  ask.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ask).not.toHaveBeenCalled();
});
