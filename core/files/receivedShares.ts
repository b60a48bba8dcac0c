/**
 * Copies of what the user's other devices keep in sync with this one. Only the device that shares a file changes
 * it, so the copies are read only.
 */
import { chmod, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { safeFileName } from "../shared/fileName.ts";
import { asRecord, capList, clampNumber, cutText, oneOf } from "../shared/normalise.ts";
import { sharePending } from "../shared/queue.ts";
import type { PeerSession, Wsp3Node } from "../wsp/node.ts";
import type { Wsp3ShareEngine } from "./shareEngine.ts";
import type { SharesStore } from "./sharesStore.ts";
import type { IsOwnDevice } from "./types.ts";

export interface ReceivedSharesOptions {
  /** Each device gets a folder in it. */
  readonly folder: string;
  readonly store: Pick<SharesStore, "receive">;
  readonly engine: Pick<Wsp3ShareEngine, "copyFromPeer">;
  readonly getNode: () => Pick<Wsp3Node, "liveSessions" | "request"> | undefined;
  readonly isOwnDevice: IsOwnDevice;
  /** What the user calls the device behind a peer. */
  readonly labelOf: (peerId: string) => string | undefined;
}

interface Offer {
  readonly id: string;
  readonly name: string;
  readonly kind: "folder" | "file";
}

function offerOf(value: unknown): Offer | undefined {
  const { id, name, kind, visibility } = asRecord(value);
  const offer: Offer = {
    id: cutText(id, 128),
    name: safeFileName(cutText(name, 200)),
    kind: oneOf(kind, ["file"], "folder"),
  };
  return offer.id && visibility === "private" ? offer : undefined;
}

/** The place of a shared file below a folder; none for a name that would lead elsewhere or means another file here. */
function placeOf(folder: string, path: string): string | undefined {
  const parts = path.split("/");
  return parts.every((part) => safeFileName(part) === part) ? join(folder, ...parts) : undefined;
}

export function createReceivedShares(options: ReceivedSharesOptions) {
  const { folder, store, engine, getNode, isOwnDevice, labelOf } = options;

  async function takeOver(node: Pick<Wsp3Node, "request">, session: PeerSession, from: string) {
    const { shares } = asRecord(await node.request(session, "share.list", {}));
    const deviceFolder = join(folder, safeFileName(from));
    const names = new Set<string>();
    const received: (Offer & { path: string })[] = [];
    for (const offer of capList(shares, 100, offerOf)) {
      const shareId = offer.id;
      // Two folders of one name come from different places.
      const name = names.has(offer.name) ? `${offer.name} (${shareId.slice(0, 4)})` : offer.name;
      names.add(name);
      const root = offer.kind === "folder" ? join(deviceFolder, name) : deviceFolder;
      const { entries } = asRecord(await node.request(session, "share.browse", { shareId }));
      for (const entry of Array.isArray(entries) ? entries.map(asRecord) : []) {
        const filePath = cutText(entry.path, 4_096);
        const destPath = placeOf(root, filePath);
        if (entry.type !== "file" || !destPath) continue;
        const changedAt = Math.floor(clampNumber(entry.modifiedAt) / 1_000);
        const copy = await stat(destPath).catch(() => undefined);
        if (copy && copy.size === entry.size && Math.floor(copy.mtimeMs / 1_000) === changedAt) continue;
        await engine.copyFromPeer({ session, node, shareId, filePath, destPath, peerLabel: from });
        await chmod(destPath, 0o400);
        await utimes(destPath, changedAt, changedAt);
      }
      received.push({ ...offer, path: offer.kind === "folder" ? root : join(root, offer.name) });
    }
    await store.receive({ from, origin: session.peerId }, received);
  }

  return {
    /** A device that fails is asked again the next time. */
    refresh: sharePending(async () => {
      const node = getNode();
      for (const session of node?.liveSessions() ?? []) {
        const label = labelOf(session.peerId);
        if (node && label && (await isOwnDevice(session.peerId)))
          await takeOver(node, session, label).catch(() => undefined);
      }
    }),
  };
}
