/**
 * Whether the service answers. A browser only knows whether it has some network: it counts as online in a train that
 * has lost its own, and while the service restarts.
 */
import { createStore } from "zustand";
import { resolveApiBase } from "./base.ts";
import { ApiError, unreachable } from "./errors.ts";

const PROBE_TIMEOUT_MS = 8_000;
/** One lost request says little, so the second look comes soon. */
const PAUSES_MS = [700, 2_000, 4_000, 8_000, 15_000] as const;

export const connectionStore = createStore<{ isLost: boolean }>(() => ({ isLost: false }));

/** A service on this computer needs no network, so its user can ask a local model on a train. */
function isServiceHere(): boolean {
  const { hostname } = new URL(resolveApiBase(), window.location.href);
  return hostname === "localhost" || hostname === "127.0.0.1" || hostname === "[::1]";
}

export const hasNetwork = (): boolean => navigator.onLine !== false || isServiceHere();

export const isOnline = (): boolean => hasNetwork() && !connectionStore.getState().isLost;

/** Settles after some time, or as soon as there is a connection again, one of the window's `events` comes or `signal` aborts. */
export function nextChance(
  ms: number,
  { events = [], signal }: { events?: readonly string[]; signal?: AbortSignal } = {},
): Promise<void> {
  return new Promise((resolve) => {
    const waiting = new AbortController();
    const done = () => {
      clearTimeout(timer);
      waiting.abort();
      resolve();
    };
    const timer = setTimeout(done, ms);
    signal?.addEventListener("abort", done, { signal: waiting.signal });
    for (const event of ["online", ...events])
      window.addEventListener(event, done, { signal: waiting.signal });
  });
}

/** Only the service's own answer counts: a train's network may answer everything with a page of its own. */
export const isServiceThere = (): Promise<boolean> =>
  fetch(`${resolveApiBase()}/health`, {
    cache: "no-store",
    signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
  }).then(
    ({ headers }) => Boolean(headers.get("content-type")?.includes("application/json")),
    () => false,
  );

/** What waits for the network goes on when this event comes. */
const announceConnection = () => void window.dispatchEvent(new Event("online"));

function noteAnswer(): void {
  if (!connectionStore.getState().isLost) return;
  connectionStore.setState({ isLost: false });
  announceConnection();
}

/** The present watch for an answer, if there is one. */
let watch: symbol | null = null;

async function watchUntilAnswered(own: symbol): Promise<void> {
  for (let attempt = 0; !(await isServiceThere()); attempt++) {
    if (watch !== own) return;
    if (attempt > 0) connectionStore.setState({ isLost: true });
    await nextChance(PAUSES_MS[Math.min(attempt, PAUSES_MS.length - 1)] as number);
  }
  if (watch !== own) return;
  watch = null;
  noteAnswer();
}

/** Call it when a request got no answer: the connection counts as lost when a second one gets none either. */
export function doubtConnection(): void {
  if (watch) return;
  watch = Symbol("watch");
  void watchUntilAnswered(watch);
}

// What the browser takes for a lost network may be none for a service on this computer: its answer decides.
globalThis.window?.addEventListener("offline", () => {
  if (isServiceHere()) doubtConnection();
});

/** Begins anew, for tests: they share one page, and what an earlier one has lost is of no matter to the next. */
export function trustConnection(): void {
  watch = null;
  connectionStore.setState({ isLost: false });
}

/** For users who don't want to wait any longer. Settles when it is known whether the service answers. */
export async function tryConnection(): Promise<void> {
  if (await isServiceThere()) {
    connectionStore.setState({ isLost: false });
    announceConnection();
  } else doubtConnection();
}

/** A network that is lost on the way may leave a request hanging for minutes. */
const LONG_SILENCE_MS = 8_000;
const REPEAT_PAUSES_MS = [250, 750] as const;

/**
 * Sends a request and notices when it gets no answer. A train's network loses single ones, so a request that changes
 * nothing is sent again.
 */
export async function untilAnswered<T>(send: () => Promise<T>, { mayRepeat = false } = {}): Promise<T> {
  const pauses = mayRepeat && isOnline() ? [...REPEAT_PAUSES_MS] : [];
  for (;;) {
    const impatient = setTimeout(doubtConnection, LONG_SILENCE_MS);
    try {
      return await send();
    } catch (failure) {
      // The caller has cancelled it, or it has waited long enough.
      if (failure instanceof ApiError && failure.code === "canceled") throw failure;
      doubtConnection();
      if (failure instanceof ApiError) throw failure;
      const pause = pauses.shift();
      if (pause === undefined) throw unreachable();
      await nextChance(pause);
    } finally {
      clearTimeout(impatient);
    }
  }
}
