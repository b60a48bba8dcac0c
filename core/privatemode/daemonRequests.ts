/** Puts the daemon's web requests into the trace ledger: they leave this computer like the core's own. */

import { asRecord, cutText, oneOf } from "#common/normalise.ts";
import type { DaemonReply, IpcClient } from "../runtime/driftwellIpcClient.ts";
import { followDaemon } from "../runtime/liveSubscriptions.ts";
import type { TraceLedger } from "./traceLedger.ts";

/** Answers a function that ends it. */
export function followDaemonRequests(
  client: IpcClient,
  ledger: Pick<TraceLedger, "record">,
  retryMs?: number,
): () => void {
  function record(line: DaemonReply): void {
    if (line.event !== "REQUEST_SENT") return;
    const { destination, plane, summary, preview } = asRecord(line.request);
    const shown = cutText(preview, 400);
    ledger.record({
      destination: cutText(destination, 256),
      plane: oneOf(plane, ["private"], "cloud"),
      summary: cutText(summary, 500),
      ...(shown && { preview: shown }),
    });
  }
  return followDaemon(client, "OUTGOING_REQUESTS", record, { retryMs });
}
