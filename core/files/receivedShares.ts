/**
 * Copies of what the user's other devices keep in sync with this one. Only the device that shares a file changes
 * it, so the copies are read only.
 */
import { chmod, rename, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { asRecord, capList, clampNumber, cutText, oneOf } from "../../common/normalise.ts";
import { safeFileName } from "../shared/fileName.ts";
import { sharePending } from "../shared/queue.ts";
import type { Wsp3Node } from "../wsp/node.ts";
import type { Download, Wsp3ShareEngine } from "./shareEngine.ts";
import type { SharesStore } from "./sharesStore.ts";

export interface ReceivedSharesOptions {
  /** Each device gets a folder in it. */
  readonly folder: string;
  readonly store: Pick<SharesStore, "receive">;
  readonly engine: Pick<Wsp3ShareEngine, "copyFromPeer">;
  readonly getNode: () => Pick<Wsp3Node, "liveSessions" | "request"> | undefined;
  /** What the user's own device behind a peer is called; undefined for anybody else's. */
  readonly nameOf: (peerId: string) => Promise<string | undefined>;
}

const READ_ONLY = 0o400;
const OWNER_MAY_WRITE = 0o200;

/** One of the user's other devices, while it is connected. */
type Source = Required<Pick<Download, "node" | "session" | "peerLabel">>;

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

export function createReceivedShares({ folder, store, engine, getNode, nameOf }: ReceivedSharesOptions) {
  async function copyFile(
    source: Source & { shareId: string; filePath: string; destPath: string },
    entry: Record<string, unknown>,
  ) {
    const { destPath } = source;
    const changedAt = Math.floor(clampNumber(entry.modifiedAt) / 1_000);
    const there = await stat(destPath).catch(() => undefined);
    if (there && there.size === entry.size && Math.floor(there.mtimeMs / 1_000) === changedAt) return;
    // Not one of our copies, but something that the user has put here.
    if (there && (there.mode & OWNER_MAY_WRITE) !== 0)
      await rename(destPath, `${destPath}.${Date.now()}.own`);
    await engine.copyFromPeer(source);
    await utimes(destPath, changedAt, changedAt);
    await chmod(destPath, READ_ONLY);
  }

  async function copyShare(source: Source, shareId: string, root: string): Promise<void> {
    const { entries } = asRecord(await source.node.request(source.session, "share.browse", { shareId }));
    for (const entry of Array.isArray(entries) ? entries.map(asRecord) : []) {
      const filePath = cutText(entry.path, 4_096);
      const destPath = placeOf(root, filePath);
      if (entry.type !== "file" || !destPath) continue;
      // One that can't be read there or written here keeps none of the others back.
      await copyFile({ ...source, shareId, filePath, destPath }, entry).catch(() => undefined);
    }
  }

  async function takeOver(source: Source): Promise<void> {
    const { node, session, peerLabel: from } = source;
    const { shares } = asRecord(await node.request(session, "share.list", {}));
    const names = new Set<string>();
    const received: (Offer & { path: string })[] = [];
    for (const offer of capList(shares, 100, offerOf)) {
      // Two shares of one name come from different places there; not every system tells upper case from lower.
      const name = offer.name.toLowerCase();
      const apart = names.has(name) ? safeFileName(offer.id.slice(0, 8)) : "";
      names.add(name);
      const place = join(folder, safeFileName(from), apart);
      const path = join(place, offer.name);
      await copyShare(source, offer.id, offer.kind === "folder" ? path : place).catch(() => undefined);
      received.push({ ...offer, path });
    }
    await store.receive({ from, origin: session.peerId }, received);
  }

  return {
    /** A device that fails is asked again the next time. */
    refresh: sharePending(async () => {
      const node = getNode();
      for (const session of node?.liveSessions() ?? []) {
        const peerLabel = await nameOf(session.peerId).catch(() => undefined);
        if (node && peerLabel) await takeOver({ node, session, peerLabel }).catch(() => undefined);
      }
    }),
  };
}
