/*
 * Checks what `useCachedQuery` shows while requests overlap, fail or arrive late. The tests mount
 * the hook with fetchers they control and look at `data`, `loading` and `error` between the steps.
 * Two of them hold back the promises' resolvers, so that answers can come in an order chosen by
 * the test.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, it, vi } from "vitest";
import { invalidateCachedQuery, requestCache, useCachedQuery } from "./requestCache.ts";
import { subscribeToasts } from "./toastBus.ts";

// The cache outlives a mounted hook, so one test's lists would show in the next.
beforeEach(() => requestCache.clear());

it("shares one request, shows the last list at once, and keeps it when a reload fails", async () => {
  const fetcher = vi.fn(async () => ["one"]);
  const first = renderHook(() => useCachedQuery("playbooks", fetcher));
  const second = renderHook(() => useCachedQuery("playbooks", fetcher));
  await waitFor(() => expect(second.result.current).toMatchObject({ data: ["one"], loading: false }));
  expect(first.result.current.data).toEqual(["one"]);
  expect(fetcher).toHaveBeenCalledOnce();

  const toasts: string[] = [];
  const unsubscribe = subscribeToasts(({ message }) => toasts.push(message));
  // Fails once; later calls return the list again, which the last step needs.
  fetcher.mockRejectedValueOnce(new Error("No connection"));
  const again = renderHook(() => useCachedQuery("playbooks", fetcher));
  expect(again.result.current).toMatchObject({ data: ["one"], loading: true });
  await waitFor(() => expect(again.result.current.error).toBeInstanceOf(Error));
  expect(again.result.current.data).toEqual(["one"]);
  expect(toasts).toEqual(["No connection"]);
  unsubscribe();

  invalidateCachedQuery("playbooks");
  // After the invalidation the old list is gone, so the initial data shows until the new request
  // answers.
  const fresh = renderHook(() => useCachedQuery("playbooks", fetcher, { initialData: ["none yet"] }));
  expect(fresh.result.current.data).toEqual(["none yet"]);
  await waitFor(() => expect(fresh.result.current.data).toEqual(["one"]));
});

it("never shows one team's members as another's", async () => {
  const answers = new Map<string, (members: string[]) => void>();
  const load = (team: string) => () => new Promise<string[]>((resolve) => answers.set(team, resolve));
  const { result, rerender } = renderHook(({ team }) => useCachedQuery(`teams:${team}:members`, load(team)), {
    initialProps: { team: "a" },
  });
  rerender({ team: "b" });
  await act(async () => answers.get("b")?.(["Bo"]));
  // Team a answers last, when b is already shown. Its late reply must not replace b's members.
  await act(async () => answers.get("a")?.(["Ada"]));
  expect(result.current.data).toEqual(["Bo"]);
  rerender({ team: "c" });
  // Team c has not answered, and undefined is right here: "Bo" would be the wrong team's member.
  expect(result.current.data).toBeUndefined();
});

it("does not bring back what was deleted while the list was being read", async () => {
  const answers: ((rows: string[]) => void)[] = [];
  const { result } = renderHook(() =>
    useCachedQuery("routines", () => new Promise<string[]>((resolve) => answers.push(resolve))),
  );
  // The first request is still open, so `rows` is undefined and the default applies.
  act(() => result.current.setData((rows = []) => rows.filter((row) => row !== "deleted")));
  // This answer was read before the deletion and must be dropped. The second entry in `answers`
  // comes from the hook asking again.
  await act(async () => answers[0]?.(["kept", "deleted"]));
  await act(async () => answers[1]?.(["kept"]));
  expect(result.current).toMatchObject({ data: ["kept"], loading: false });
});
