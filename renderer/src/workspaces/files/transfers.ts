/** The transfers under way, kept up to date by what the sharing engine reports. */
import type { sharesBridge } from "../../lib/bridge/index.ts";
import type { Transfer } from "./shareTexts.ts";

type Progress = Parameters<Parameters<typeof sharesBridge.onTransferProgress>[0]>[0];

export function mergeTransferProgress(transfers: readonly Transfer[], event: Progress): Transfer[] {
  const at = transfers.findIndex(
    ({ transferId, shareId, direction }) =>
      transferId === event.shareId || (shareId === event.shareId && direction === event.direction),
  );
  const known = transfers[at] ?? {
    transferId: event.shareId,
    name: "Transfer",
    peerLabel: "Another device",
  };
  const merged: Transfer = { ...known, ...event, route: event.route ?? "unknown" };
  return at < 0 ? [merged, ...transfers] : transfers.with(at, merged);
}
