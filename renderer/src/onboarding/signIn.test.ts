/*
 * Drives `watchSignIn` on fake timers with a made-up status source, and records what it calls
 * back. One test follows a watch to its end, the other stops it at once.
 */
import { afterEach, expect, test, vi } from "vitest";
import { watchSignIn } from "./signIn.ts";

afterEach(() => vi.useRealTimers());

test("reads the status one after another, counts a failure as unavailable and ends with the sign-in", async () => {
  vi.useFakeTimers();
  let reading = 0;
  const answers = [
    () => "signing-in" as const,
    () => Promise.reject(new Error("gone")),
    () => "signed-in" as const,
  ];
  const seen: string[] = [];
  const getStatus = vi.fn(async () => {
    reading += 1;
    // Each answer takes 5 seconds and the pause is 2, so reading at a fixed interval would overlap
    // and fail here.
    expect(reading).toBe(1);
    await new Promise((resolve) => setTimeout(resolve, 5000));
    reading -= 1;
    return { state: await (answers.shift() ?? (() => "signed-out" as const))() };
  });
  watchSignIn({
    getStatus,
    pollMs: 2000,
    onStatus: (state) => seen.push(state),
    onSignedIn: () => seen.push("in"),
  });
  // The third answer comes after 5 + 2 + 5 + 2 + 5 = 19 seconds, which leaves ample time for a
  // fourth reading that must not happen.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen).toEqual(["signing-in", "unavailable", "in"]);
  expect(getStatus).toHaveBeenCalledTimes(3);
});

test("a stopped watch never calls back", async () => {
  vi.useFakeTimers();
  const heard = vi.fn();
  const getStatus = vi.fn(async () => ({ state: "signed-in" as const }));
  // The first reading starts before the stop, hence one call but no callback.
  watchSignIn({ getStatus, pollMs: 10, onStatus: heard, onSignedIn: heard })();
  await vi.advanceTimersByTimeAsync(100);
  expect(heard).not.toHaveBeenCalled();
  expect(getStatus).toHaveBeenCalledTimes(1);
});
