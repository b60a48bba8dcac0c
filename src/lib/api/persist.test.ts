/*
 * Runs `persist` on fake timers, so that its two-second pauses pass at once. Each test starts the
 * work, moves the clock on, and only then reads the outcome and how often `send` was called.
 */
import { afterEach, expect, test, vi } from "vitest";
import { authStore } from "../stores/auth.ts";
import { ApiError, unreachable } from "./errors.ts";
import { persist } from "./persist.ts";

afterEach(() => vi.useRealTimers());

test.each([
  ["goes on once the service answers again", unreachable(), 30, "done"],
  [
    "gives up what is too slow for the connection",
    new ApiError({ message: "Slow", code: "request_timeout" }),
    3,
  ],
  ["takes a refusal for what it is", new ApiError({ message: "No", status: 403 }), 1],
])("long work %s", async (_, failure, tries, end?: string) => {
  vi.useFakeTimers();
  const waits: boolean[] = [];
  const send = vi.fn(async () => {
    // The mock counts a call before its body runs, so the 30th call sees 30 and answers.
    if (end && send.mock.calls.length === tries) return end;
    throw failure;
  });
  const outcome = persist(send, { onWait: (isWaiting) => waits.push(isWaiting) }).catch((error) => error);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await outcome).toBe(end ?? failure);
  expect(send).toHaveBeenCalledTimes(tries);
  // Success after 30 tries reports 29 waits and one end of waiting; a final failure reports
  // nothing, so 3 tries make 2.
  expect(waits).toHaveLength(end ? tries : tries - 1);
});

test("long work that waits for the connection ends with its account, and sends nothing as the next one", async () => {
  vi.useFakeTimers();
  authStore.getState().login({ id: "mara" });
  const send = vi.fn().mockRejectedValueOnce(unreachable());
  const outcome = persist(send).catch((error) => error);
  // Lands inside the first pause, so the account changes while the work waits.
  await vi.advanceTimersByTimeAsync(100);
  authStore.getState().login({ id: "ben" });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await outcome).toBeInstanceOf(Error);
  expect(send).toHaveBeenCalledTimes(1);
});
