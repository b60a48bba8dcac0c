/** The transfers under way, kept up to date by what the sharing engine reports. */
import type { sharesBridge } from "../../lib/bridge/index.ts";
import { isDone, type Transfer } from "./shareTexts.ts";

type Progress = Parameters<Parameters<typeof sharesBridge.onTransferProgress>[0]>[0];

export function mergeTransferProgress(transfers: readonly Transfer[], event: Progress): Transfer[] {
  // Several files of one share may be on their way at once.
  const at = transfers.findIndex(({ transferId, shareId, direction }) =>
    event.transferId === undefined
      ? transferId === event.shareId || (shareId === event.shareId && direction === event.direction)
      : transferId === event.transferId,
  );
  const known = transfers[at] ?? {
    transferId: event.shareId,
    name: "Transfer",
    peerLabel: "Another device",
  };
  const merged: Transfer = { ...known, ...event, route: event.route ?? "unknown" };
  return at < 0 ? [merged, ...transfers] : transfers.with(at, merged);
}

export function sumTransfers(transfers: readonly Transfer[]) {
  const bytes = (wanted: Transfer["direction"]) =>
    transfers.reduce(
      (sum, { direction, bytesTransferred }) => sum + (direction === wanted ? bytesTransferred : 0),
      0,
    );
  return {
    bytesSent: bytes("upload"),
    bytesReceived: bytes("download"),
    activeTransfers: transfers.filter((transfer) => !isDone(transfer)).length,
  };
}
