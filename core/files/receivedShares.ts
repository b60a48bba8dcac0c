/**
 * Copies of what the user's other devices keep in sync with this one. Only the device that shares a file changes
 * it, so the copies are read only.
 */
import { chmod, mkdir, rename, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { asRecord, capList, clampNumber, cutText, oneOf } from "#common/normalise.ts";
import { sharePending } from "#node/queue.ts";
import { safeFileName } from "../shared/fileName.ts";
import type { Wsp3Node } from "../wsp/node.ts";
import { MAX_TREE_DEPTH, MAX_TREE_ENTRIES } from "./listTree.ts";
import type { Download, Wsp3ShareEngine } from "./shareEngine.ts";
import type { SharesStore } from "./sharesStore.ts";

export interface ReceivedSharesOptions {
  /** Each device gets a folder in it. */
  readonly folder: string;
  readonly store: Pick<SharesStore, "receive" | "setCopyState">;
  readonly engine: Pick<Wsp3ShareEngine, "copyFromPeer">;
  readonly getNode: () => Pick<Wsp3Node, "liveSessions" | "request"> | undefined;
  /** What the user's own device behind a peer is called; undefined for anybody else's. */
  readonly nameOf: (peerId: string) => Promise<string | undefined>;
}

/** A peer that never comes to a last page is cut off. */
const MAX_PAGES = 100;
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

/** A device of an earlier version lists the beginning of a share, and does not say whether there is more. */
const mayBeCut = (entries: readonly Record<string, unknown>[]) =>
  entries.length >= MAX_TREE_ENTRIES ||
  entries.some(({ type, path }) => type === "directory" && String(path).split("/").length >= MAX_TREE_DEPTH);

async function listShare({ node, session }: Source, shareId: string) {
  const entries: Record<string, unknown>[] = [];
  for (let page = 0, offset = 0; page < MAX_PAGES; page++) {
    const reply = asRecord(await node.request(session, "share.browse", { shareId, offset }));
    if (!Array.isArray(reply.entries)) break;
    entries.push(...reply.entries.map(asRecord));
    if (typeof reply.next !== "number") return { entries, isWhole: !(reply.truncated ?? mayBeCut(entries)) };
    offset = reply.next;
  }
  return { entries, isWhole: false };
}

export function createReceivedShares({ folder, store, engine, getNode, nameOf }: ReceivedSharesOptions) {
  /** Whether the last pass over a share left nothing out, for the shares of the devices that answered. */
  const wholeCopies = new Map<string, boolean>();

  async function copyFile(
    source: Source & { shareId: string; filePath: string; destPath: string },
    entry: Record<string, unknown>,
  ) {
    const { destPath } = source;
    const changedAt = Math.floor(clampNumber(entry.modifiedAt) / 1_000);
    const there = await stat(destPath).catch(() => undefined);
    if (there && there.size === entry.size && Math.floor(there.mtimeMs / 1_000) === changedAt) return;
    if (wholeCopies.get(source.shareId)) store.setCopyState(source.shareId, "syncing");
    // Not one of our copies, but something that the user has put here.
    if (there && (there.mode & OWNER_MAY_WRITE) !== 0)
      await rename(destPath, `${destPath}.${Date.now()}.own`);
    await engine.copyFromPeer(source);
    await utimes(destPath, changedAt, changedAt);
    await chmod(destPath, READ_ONLY);
  }

  /** Whether all of the share is here now. */
  async function copyShare(source: Source, shareId: string, root: string): Promise<boolean> {
    let { entries, isWhole } = await listShare(source, shareId);
    for (const entry of entries) {
      const filePath = cutText(entry.path, 4_096);
      const destPath = placeOf(root, filePath);
      try {
        if (!destPath) isWhole = false;
        else if (entry.type === "file") await copyFile({ ...source, shareId, filePath, destPath }, entry);
        else await mkdir(destPath, { recursive: true, mode: 0o700 });
      } catch {
        // One that can't be read there or written here keeps none of the others back.
        isWhole = false;
      }
    }
    return isWhole;
  }

  /** Answers the ids of the device's shares. */
  async function takeOver(source: Source): Promise<string[]> {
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
      const whole = await copyShare(source, offer.id, offer.kind === "folder" ? path : place).catch(
        () => false,
      );
      wholeCopies.set(offer.id, whole);
      store.setCopyState(offer.id, whole ? "synced" : "incomplete");
      // A device of an earlier version does not know the operation.
      await node.request(session, "share.copied", { shareId: offer.id, whole }).catch(() => undefined);
      received.push({ ...offer, path });
    }
    await store.receive({ from, origin: session.peerId }, received);
    return received.map(({ id }) => id);
  }

  return {
    /** A device that fails is asked again the next time. */
    refresh: sharePending(async () => {
      const node = getNode();
      const reached: string[] = [];
      for (const session of node?.liveSessions() ?? []) {
        const peerLabel = await nameOf(session.peerId).catch(() => undefined);
        if (node && peerLabel)
          reached.push(...(await takeOver({ node, session, peerLabel }).catch(() => [])));
      }
      for (const shareId of wholeCopies.keys()) {
        if (reached.includes(shareId)) continue;
        wholeCopies.delete(shareId);
        store.setCopyState(shareId, "offline");
      }
    }),
  };
}
