/**
 * Keeps a reading of the daemon's state, the account's session or the shared settings current. The core tells of
 * every change, so the window polls only while the daemon doesn't answer, and otherwise renews its readings rarely.
 */
import { useCallback, useEffect, useState } from "react";
import { ACCOUNT_UNREACHABLE, type AccountStatus, accountBridge, systemBridge } from "./bridge/index.ts";

const RETRY_MS = 5_000;
const RENEW_MS = 5 * 60_000;

/** `read` answers whether the daemon was reached. The returned function ends the following. */
export function followDaemonStatus(read: () => Promise<boolean>): () => void {
  let timer: number | undefined;
  let isReading = false;
  let isStale = false;
  let isStopped = false;

  async function readAgain(): Promise<void> {
    // An answer that is on its way may be older than the change.
    isStale = true;
    if (isReading) return;
    isReading = true;
    window.clearTimeout(timer);
    let wasReached = false;
    while (isStale && !isStopped) {
      isStale = false;
      wasReached = await read().catch(() => false);
    }
    isReading = false;
    if (!isStopped) timer = window.setTimeout(readIfSeen, wasReached ? RENEW_MS : RETRY_MS);
  }
  function readIfSeen(): void {
    if (!document.hidden) void readAgain();
  }

  const stopListening = systemBridge.onStatusChanged(() => void readAgain());
  document.addEventListener("visibilitychange", readIfSeen);
  void readAgain();
  return () => {
    isStopped = true;
    window.clearTimeout(timer);
    document.removeEventListener("visibilitychange", readIfSeen);
    stopListening();
  };
}

/** For a state setter: an answer that says nothing new draws nothing. */
export const keepIfEqual = <T>(held: T, next: T): T =>
  JSON.stringify(held) === JSON.stringify(next) ? held : next;

/** The account's session; undefined until it has been read. */
export function useAccount() {
  const [account, setAccount] = useState<AccountStatus>();
  const refresh = useCallback(async () => {
    const next = await accountBridge.getStatus().catch(() => ACCOUNT_UNREACHABLE);
    setAccount((held) => keepIfEqual(held, next));
    return next.state !== "unavailable";
  }, []);
  useEffect(() => followDaemonStatus(refresh), [refresh]);
  return { account, refresh };
}
