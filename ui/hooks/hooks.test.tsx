/*
 * Drives the hooks through `renderHook` and looks at what they hand out when answers, saves and
 * timers come in an awkward order. The `useLoad` tests go through `renderLoad`, which keeps each
 * request open until the test answers it by its index, so the test decides which of several loads
 * ends first. The `useSave` test turns a fake clock, and the `useBackCloses` test puts its own
 * class in place of the browser's; both are undone afterwards, so that no later test meets them.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { useBackCloses } from "./useBackCloses.ts";
import { type LoadOptions, useLoad } from "./useLoad.ts";
import { useSave } from "./useSave.ts";

afterEach(() => void vi.useRealTimers());

/** A `useLoad` whose requests the test answers by hand, and all the data that it ever handed out. */
function renderLoad(options: LoadOptions) {
  // One entry for each call of `load`, in the order of the calls: 0 is the first load, 1 the next.
  const requests: { resolve(value: string): void; reject(error: Error): void }[] = [];
  const seen: unknown[] = [];
  const hook = renderHook(
    (props: LoadOptions) => {
      const loaded = useLoad(
        () => new Promise<string>((resolve, reject) => requests.push({ resolve, reject })),
        props,
      );
      // Noted inside the render, so it also catches a render that React drops at once because
      // `useLoad` sets its state while rendering. `result.current` would miss that one.
      seen.push([props.key, loaded.data]);
      return loaded;
    },
    { initialProps: options },
  );
  // The async `act` lets the promise's followers and the state changes finish before the test goes
  // on.
  const answer = (index: number, value: string | Error) =>
    act(async () =>
      value instanceof Error ? requests[index]?.reject(value) : requests[index]?.resolve(value),
    );
  return { ...hook, requests, seen, answer };
}

it("useLoad never shows one key's data, late answer or late save under another key", async () => {
  const { result, rerender, answer, seen } = renderLoad({ key: "a" });
  await answer(0, "of a");
  // Taken while the key is "a", so this `setData` stays bound to "a" when it is called under "b".
  const { setData, reload } = result.current;
  act(() => void reload());
  rerender({ key: "b" });
  await answer(1, "of a");
  act(() => setData("of a"));
  await answer(2, "of b");
  expect(result.current).toMatchObject({ data: "of b", loading: false });
  expect(seen).not.toContainEqual(["b", "of a"]);
});

it("useLoad keeps its data through a failed reload, and a save overtakes a load under way", async () => {
  const { result, rerender, answer } = renderLoad({ revision: 1 });
  await answer(0, "first");
  rerender({ revision: 2 });
  // `toBe` below asks for this very object: an `Error` is passed on as thrown, not wrapped.
  const failure = new RangeError("Refused");
  await answer(1, failure);
  expect(result.current.data).toBe("first");
  expect(result.current.error).toBe(failure);

  rerender({ revision: 3 });
  // Load 2 is still open here, so its answer "stale" must lose against the save.
  act(() => result.current.setData((text) => `${text}, saved`));
  await answer(2, "stale");
  expect(result.current).toMatchObject({ data: "first, saved", error: undefined, loading: false });
});

it("useLoad waits until it is enabled, and takes an equal filter object for the same key", () => {
  const { result, rerender, requests } = renderLoad({ enabled: false });
  expect([requests.length, result.current.loading]).toEqual([0, false]);
  rerender({ key: { page: 1 } });
  rerender({ key: { page: 1 } });
  expect([requests.length, result.current.loading]).toEqual([1, true]);
});

it("useSave says saved for its time, and never after a failure", async () => {
  vi.useFakeTimers();
  const { result } = renderHook(() => useSave(2500));
  await act(() => result.current.run(async () => {}));
  // 2499 of 2500 ms leave the mark on, and one more takes it off.
  act(() => void vi.advanceTimersByTime(2499));
  expect(result.current.saved).toBe(true);
  act(() => void vi.advanceTimersByTime(1));
  expect(result.current.saved).toBe(false);

  await act(() => result.current.run(async () => {}));
  // The mark of the run before is still on when this one starts, so `saved: false` shows that a
  // new run clears it.
  await act(() => result.current.run(() => Promise.reject(new Error("")), "Save failed"));
  expect(result.current).toMatchObject({ saved: false, busy: false, error: "Save failed" });
});

it("useBackCloses closes the open sheet of a phone at Back, and lets Back go once it is closed", () => {
  const watchers = new Set<CloseWatcher>();
  class CloseWatcher {
    onclose?: () => void;
    constructor() {
      watchers.add(this);
    }
    destroy() {
      watchers.delete(this);
    }
  }
  vi.stubGlobal("CloseWatcher", CloseWatcher);
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const close = vi.fn();
  const { rerender } = renderHook(({ open }) => useBackCloses(open, close), { initialProps: { open: true } });
  // `close` is a mock and `open` stays true, so the watcher is destroyed only by the rerender
  // below.
  for (const { onclose } of watchers) onclose?.();
  expect(close).toHaveBeenCalledOnce();
  rerender({ open: false });
  expect(watchers.size).toBe(0);
});
