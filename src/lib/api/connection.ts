/**
 * Whether the service answers. A browser only knows whether it has some network: it counts as online in a train that
 * has lost its own, and while the service restarts.
 */
import { createStore } from "zustand";
import { resolveApiBase } from "./base.ts";

const PROBE_TIMEOUT_MS = 8_000;
/** One lost request says little, so the second look comes soon. */
const PAUSES_MS = [700, 2_000, 4_000, 8_000, 15_000] as const;

export const connectionStore = createStore<{ isLost: boolean }>(() => ({ isLost: false }));

export const isOnline = (): boolean => navigator.onLine !== false && !connectionStore.getState().isLost;

/** Settles after some time, or as soon as there is a connection again. */
export function nextChance(ms: number): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      window.removeEventListener("online", done);
      resolve();
    };
    const timer = setTimeout(done, ms);
    window.addEventListener("online", done);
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

let isWatching = false;

async function watchUntilAnswered(): Promise<void> {
  for (let attempt = 0; !(await isServiceThere()); attempt++) {
    if (attempt > 0) connectionStore.setState({ isLost: true });
    await nextChance(PAUSES_MS[Math.min(attempt, PAUSES_MS.length - 1)] as number);
  }
  noteAnswer();
}

/** Call it when a request got no answer: the connection counts as lost when a second one gets none either. */
export function doubtConnection(): void {
  if (isWatching) return;
  isWatching = true;
  void watchUntilAnswered().finally(() => {
    isWatching = false;
  });
}

/** For users who don't want to wait any longer. Settles when it is known whether the service answers. */
export async function tryConnection(): Promise<void> {
  if (await isServiceThere()) {
    connectionStore.setState({ isLost: false });
    announceConnection();
  } else doubtConnection();
}
