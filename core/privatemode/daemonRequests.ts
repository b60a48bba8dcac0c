/** Puts the daemon's web requests into the trace ledger: they leave this computer like the core's own. */

import { asRecord, cutText, oneOf } from "../../common/normalise.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";
import { createLiveSubscriptions } from "../runtime/liveSubscriptions.ts";
import type { TraceLedger } from "./traceLedger.ts";

const RETRY_MS = 2_000;
const ALL = "all";

/** Answers a function that ends it. */
export function followDaemonRequests(
  client: IpcClient,
  ledger: Pick<TraceLedger, "record">,
  retryMs = RETRY_MS,
): () => void {
  let stopped = false;
  const requests = createLiveSubscriptions({
    client,
    command: "OUTGOING_REQUESTS",
    argsOf: () => ({}),
    reopenAfterMs: retryMs,
    onEvent(line) {
      if (line.event !== "REQUEST_SENT") return;
      const { destination, plane, summary, preview } = asRecord(line.request);
      const shown = cutText(preview, 400);
      ledger.record({
        destination: cutText(destination, 256),
        plane: oneOf(plane, ["private"], "cloud"),
        summary: cutText(summary, 500),
        ...(shown && { preview: shown }),
      });
    },
  });
  const open = () => {
    if (!stopped) requests.open(ALL).catch(() => setTimeout(open, retryMs).unref());
  };
  open();
  return () => {
    stopped = true;
    requests.close(ALL);
  };
}
