/**
 * For work of many requests, such as an import: while the service starts anew or the connection is gone, the work waits.
 * Otherwise all that is left would fail within seconds.
 */
import { authStore } from "../stores/auth.ts";
import { failureCode, isConnectionFailure } from "./errors.ts";

const PAUSE_MS = 2_000;
/** A request that is too slow for the connection would be sent for ever. */
const MOST_TIMEOUTS = 3;

interface Patience {
  /** Once it says no, nothing more is sent. By default that is when the account has left: its texts are nobody else's. */
  isWanted?(): boolean;
  /** Hears whether the work waits. */
  onWait?(isWaiting: boolean): void;
}

function isSameAccount(): () => boolean {
  const accountId = authStore.getState().user?.id;
  return () => authStore.getState().user?.id === accountId;
}

export async function persist<Reply>(
  send: () => Promise<Reply>,
  { isWanted = isSameAccount(), onWait }: Patience = {},
): Promise<Reply> {
  for (let timeouts = 0; ; )
    try {
      if (!isWanted()) throw new Error("This work has ended.");
      const reply = await send();
      onWait?.(false);
      return reply;
    } catch (failure) {
      if (failureCode(failure) === "request_timeout") timeouts++;
      if (!isConnectionFailure(failure) || timeouts === MOST_TIMEOUTS) throw failure;
      onWait?.(true);
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
}
