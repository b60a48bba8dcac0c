/** The transfers of this session, for the list and for the tiles above it. */
import { useEffect, useRef, useState } from "react";
import { useLoad } from "#ui/index.ts";
import { sharesBridge } from "../../lib/bridge/index.ts";
import { isDone } from "./shareTexts.ts";
import { mergeTransferProgress } from "./transfers.ts";

/**
 * Keeps the list from two sources: progress events are merged in as they come, and while a
 * transfer is unfinished the full listing is read every five seconds.
 */
export type Transfers = ReturnType<typeof useTransfers>;

/** One that has broken off tells nothing more. */
const POLL_MS = 5_000;

export function useTransfers() {
  // A failed listing counts as an empty one, so the page shows no error for it.
  const { data, setData, reload } = useLoad(() => sharesBridge.listTransfers().catch(() => []));
  const list = data ?? [];
  const isRunning = list.some((transfer) => !isDone(transfer));
  const last = useRef({ bytes: 0, at: 0, id: "" });
  const [speed, setSpeed] = useState(0);

  useEffect(
    () =>
      sharesBridge.onTransferProgress((event) => {
        const { bytes, at, id } = last.current;
        const now = {
          bytes: event.bytesTransferred,
          at: performance.now(),
          id: event.transferId ?? event.shareId,
        };
        // Only two events in a row of the same transfer can be compared, and equal times would
        // divide by zero. From 1,000 to 6,000 bytes within 2,500 ms gives 2,000 bytes a second; a
        // count that falls gives 0.
        if (now.id === id && now.at > at)
          setSpeed(Math.max(0, ((now.bytes - bytes) * 1_000) / (now.at - at)));
        last.current = now;
        setData((known) => mergeTransferProgress(known ?? [], event));
      }),
    [setData],
  );
  useEffect(() => {
    if (!isRunning) return;
    const poll = window.setInterval(reload, POLL_MS);
    return () => window.clearInterval(poll);
  }, [isRunning, reload]);

  // Without this the last measured speed would stand after everything has finished.
  return { list, reload, speed: isRunning ? speed : 0 };
}
