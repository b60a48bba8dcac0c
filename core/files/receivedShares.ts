/** Keeps what this device and the user's other ones share with each other in step, while they are connected. */
import { join } from "node:path";
import { asRecord, capList, cutText, oneOf } from "#common/normalise.ts";
import { sharePending } from "#node/queue.ts";
import { isFileNameHere, safeFileName } from "../shared/fileName.ts";
import type { Wsp3Node } from "../wsp/node.ts";
import type { FolderSync, Source } from "./folderSync.ts";
import type { SharesStore } from "./sharesStore.ts";
import type { FileShareEngine, FileShareRecord } from "./types.ts";

export interface ReceivedSharesOptions {
  /** Each device gets a folder in it. */
  readonly folder: string;
  readonly store: Pick<SharesStore, "receive" | "setCopyState" | "listSynced">;
  readonly engine: Pick<FileShareEngine, "publish" | "remove">;
  readonly folderSync: Pick<FolderSync, "sync">;
  readonly getNode: () => Pick<Wsp3Node, "liveSessions" | "request"> | undefined;
  /** What the user's own device behind a peer is called; undefined for anybody else's. */
  readonly nameOf: (peerId: string) => Promise<string | undefined>;
}

interface Offer {
  readonly id: string;
  readonly name: string;
  readonly kind: "folder" | "file";
}

/** No system's file names are longer. */
const NAME_MAX = 255;

function offerOf(value: unknown): Offer | undefined {
  const { id, name: given, kind, visibility } = asRecord(value);
  const name = cutText(given, NAME_MAX);
  const offer: Offer = {
    id: cutText(id, 128),
    // A shared file is looked for here under the name that it has there.
    name: isFileNameHere(name) ? name : safeFileName(name),
    kind: oneOf(kind, ["file"], "folder"),
  };
  return offer.id && visibility === "private" ? offer : undefined;
}

export function createReceivedShares({
  folder,
  store,
  engine,
  folderSync,
  getNode,
  nameOf,
}: ReceivedSharesOptions) {
  /** The copies of the devices that answered in the last pass. */
  let reachedBefore: readonly string[] = [];
  /** By device: the copies that it may take changes from. */
  const served = new Map<string, readonly FileShareRecord[]>();

  /** Lets the device that shares a folder see what was changed in the copy. */
  async function serve(origin: string, copies: readonly FileShareRecord[]): Promise<void> {
    for (const { id } of served.get(origin) ?? [])
      if (!copies.some((copy) => copy.id === id)) await engine.remove(id);
    for (const copy of copies) await engine.publish(copy);
    served.set(origin, copies);
  }

  /** Answers the ids of the device's shares. */
  async function followShares(source: Source, own: readonly FileShareRecord[]): Promise<string[]> {
    const { node, session, peerLabel: from } = source;
    const { shares } = asRecord(await node.request(session, "share.list", {}));
    const place = join(folder, safeFileName(from));
    const offers = capList(shares, 100, offerOf)
      .filter(({ id }) => !own.some((share) => share.id === id))
      .map((offer) => ({
        ...offer,
        path: join(place, offer.name),
        apart: join(place, safeFileName(offer.id.slice(0, 8)), offer.name),
      }));
    const copies = await store.receive({ from, origin: session.peerId }, offers);
    await serve(session.peerId, copies);
    for (const copy of copies) {
      const state = await folderSync.sync(copy, source).catch(() => "incomplete" as const);
      store.setCopyState(copy.id, state);
      const whole = state === "syncing" ? undefined : state === "synced";
      // A device of an earlier version does not know the operation.
      await node.request(session, "share.copied", { shareId: copy.id, whole }).catch(() => undefined);
    }
    return copies.map(({ id }) => id);
  }

  return {
    /** A device that fails is asked again the next time. */
    refresh: sharePending(async () => {
      const node = getNode();
      const own = await store.listSynced();
      const reached: string[] = [];
      for (const session of node?.liveSessions() ?? []) {
        const peerLabel = await nameOf(session.peerId).catch(() => undefined);
        if (!node || !peerLabel) continue;
        const source = { node, session, peerLabel };
        // A device that has no copy yet refuses.
        for (const share of own) await folderSync.sync(share, source).catch(() => undefined);
        reached.push(...(await followShares(source, own).catch(() => [])));
      }
      for (const shareId of reachedBefore)
        if (!reached.includes(shareId)) store.setCopyState(shareId, "offline");
      reachedBefore = reached;
    }),
  };
}
