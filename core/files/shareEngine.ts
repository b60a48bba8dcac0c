/** Serves the user's shares to the peers that may see them, and fetches files from a peer's share. */
import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { asRecord, clampNumber, cutText } from "#common/normalise.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { PeerCall, PeerHandlers, PeerSession, Wsp3Node } from "../wsp/node.ts";
import { COPY_LIMITS, listTree, MAX_TREE_ENTRIES, type Tree } from "./listTree.ts";
import { openShared } from "./sharedPath.ts";
import type { TakenFile } from "./syncAgreements.ts";
import { stateOfEntry } from "./syncPlan.ts";
import {
  type FileShareEngine,
  type FileShareMember,
  type FileShareRecord,
  type FileShareTransfer,
  type IsOwnDevice,
  OWN_DEVICES,
} from "./types.ts";

const CHUNK_BYTES = 24 * 1024;
const MAX_TRANSFERS = 100;
const DEVICE_NAME = "corvane-desktop";

export interface Download {
  readonly session: PeerSession;
  readonly node: Pick<Wsp3Node, "request">;
  readonly shareId: string;
  readonly filePath: string;
  readonly destPath?: string;
  readonly memberId?: string;
  readonly peerLabel?: string;
}

export interface Wsp3ShareEngine extends FileShareEngine {
  /** The operations that peers may call, for the peer node. */
  handlers(): PeerHandlers;
  downloadFromPeer(download: Download): Promise<{ bytes: Buffer; size: number; sha256: string }>;
  /** For files of any size. Answers when the file was changed, as far as the peer tells. */
  copyFromPeer(
    download: Download & { readonly destPath: string },
  ): Promise<{ size: number; modifiedAt?: number }>;
}

export interface ShareEngineOptions {
  readonly getNode?: () => Wsp3Node | undefined;
  readonly isPeerConnected?: () => boolean;
  /** Without it no peer passes for one of the user's own devices. */
  readonly isOwnDevice?: IsOwnDevice;
  /** What one of them is called. */
  readonly nameOf?: (peerId: string) => Promise<string | undefined>;
  /** Names the folder that this device has of a share: one that is filled anew has another name. */
  readonly replicaOf?: (shareId: string) => Promise<string>;
  /** Keeps what a peer says it has taken over. */
  readonly noteTaken?: (shareId: string, peerId: string, path: string, file: TakenFile) => Promise<void>;
  /** Hears of the transfers under way, now and then. */
  readonly onProgress?: (transfer: FileShareTransfer) => void;
  readonly now?: () => number;
}

/** A reader that asks for nothing more is gone. */
const ABANDONED_MS = 30_000;
const PROGRESS_MS = 500;

export function createWsp3ShareEngine({
  getNode = () => undefined,
  isPeerConnected = () => getNode() !== undefined,
  isOwnDevice = async () => false,
  nameOf = async () => undefined,
  replicaOf,
  noteTaken,
  onProgress = () => undefined,
  now = Date.now,
}: ShareEngineOptions = {}): Wsp3ShareEngine {
  const shares = new Map<string, FileShareRecord>();
  const revoked = new Map<string, Set<string>>();
  /** By share and peer: the listing that the peer is paging through, and whether its last pass copied everything. */
  const listings = new Map<string, Tree>();
  const wholeCopies = new Map<string, boolean>();
  const copyKey = (shareId: string, peerId: string) => `${shareId}:${peerId}`;
  let log: (FileShareTransfer & { at: number; told: number })[] = [];

  const isDone = ({ bytesTransferred, bytesTotal }: FileShareTransfer) => bytesTransferred >= bytesTotal;

  /** Each transfer stands in the log once, with what has come of it so far. */
  function record(transfer: FileShareTransfer): void {
    const place = log.findIndex(({ transferId }) => transferId === transfer.transferId);
    const isDue = now() - (log[place]?.told ?? 0) >= PROGRESS_MS || isDone(transfer);
    const entry = { ...transfer, at: now(), told: isDue ? now() : (log[place]?.told ?? 0) };
    log = place < 0 ? [entry, ...log].slice(0, MAX_TRANSFERS) : log.with(place, entry);
    if (isDue) onProgress(transfer);
  }

  const forget = (id: string) => {
    log = log.filter(({ transferId }) => transferId !== id);
  };

  const isRevoked = (shareId: string, memberId: string) =>
    revoked.get(shareId)?.has(memberId.toLowerCase()) === true;

  /** A handle is only a text so far: nothing says which peer may act for it, so none does. */
  const isAdmitted = async ({ memberId }: FileShareMember, peerId: string) =>
    memberId === OWN_DEVICES && (await isOwnDevice(peerId));

  async function isMember(share: FileShareRecord, peerId: string, memberId?: string): Promise<boolean> {
    // A copy is read by the device that it comes from, to take over what was changed in it.
    if (share.origin !== undefined) return share.origin === peerId && (await isOwnDevice(peerId));
    for (const member of share.members) {
      if (memberId !== undefined && member.memberId.toLowerCase() !== memberId) continue;
      const hasEnded = member.expiresAt !== undefined && !(Date.parse(member.expiresAt) > now());
      if (hasEnded || isRevoked(share.id, member.memberId)) continue;
      if (await isAdmitted(member, peerId)) return true;
    }
    return false;
  }

  async function shareFor({ body, peerId }: PeerCall): Promise<FileShareRecord> {
    const { shareId, memberId } = asRecord(body);
    const share = shares.get(String(shareId));
    if (!share) throw new Error("E_SHARE_NOT_FOUND");
    const named = typeof memberId === "string" ? memberId.toLowerCase() : undefined;
    if (named !== undefined && isRevoked(share.id, named)) throw new Error("E_MEMBER_REVOKED");
    if (!(await isMember(share, peerId, named))) throw new Error("E_SHARE_NOT_FOUND");
    return share;
  }

  async function list({ peerId }: PeerCall) {
    const visible: unknown[] = [];
    for (const share of shares.values()) {
      if (share.origin !== undefined || !(await isMember(share, peerId))) continue;
      const { id, name, kind, folderSync, members } = share;
      visible.push({
        id,
        name,
        kind,
        visibility: folderSync ? "private" : "friends",
        members: members.map(({ memberId, handle, permission }) => ({ memberId, handle, permission })),
      });
    }
    return { shares: visible, deviceName: DEVICE_NAME };
  }

  /** One page of a listing that is made for the first page, so that a change of the folder shifts no entry. */
  async function listPage(key: string, root: string, offset: number) {
    const tree = (offset > 0 && listings.get(key)) || (await listTree(root, COPY_LIMITS));
    const end = offset + MAX_TREE_ENTRIES;
    const hasMore = end < Math.max(tree.entries.length, tree.leftOut.length);
    if (hasMore) listings.set(key, tree);
    else listings.delete(key);
    return {
      entries: tree.entries.slice(offset, end),
      // Without their names. By its state, the other device knows a file that was only renamed from a deleted one.
      leftOut: tree.leftOut.slice(offset, end).map(stateOfEntry),
      truncated: tree.truncated,
      ...(hasMore && { next: end }),
    };
  }

  /** Without an `offset`, the beginning of the share alone. */
  async function browse(call: PeerCall) {
    const { id, name, path: root } = await shareFor(call);
    const { offset } = asRecord(call.body);
    const listing =
      offset === undefined
        ? listTree(root).then(({ entries }) => ({ entries }))
        : listPage(copyKey(id, call.peerId), root, Math.floor(clampNumber(offset)));
    const { entries, ...paging } = await listing.catch(() => {
      throw new Error("E_SHARE_NOT_FOUND");
    });
    // Named after the listing: a folder that vanished before it is never taken for the one that took its place.
    const replica = await replicaOf?.(id);
    return {
      shareId: id,
      name,
      ...(replica !== undefined && { replica }),
      ...paging,
      entries: entries.map(({ path, type, sizeBytes = 0, modifiedAt }) => ({
        name: path.slice(path.lastIndexOf("/") + 1),
        path,
        type: type === "folder" ? "directory" : "file",
        size: sizeBytes,
        modifiedAt,
      })),
    };
  }

  /** A device says what came of its pass over a share: nothing of it while changes are under way. */
  async function recordCopy(call: PeerCall) {
    const { id } = await shareFor(call);
    const { whole } = asRecord(call.body);
    if (typeof whole === "boolean") wholeCopies.set(copyKey(id, call.peerId), whole);
    else wholeCopies.delete(copyKey(id, call.peerId));
    return {};
  }

  /** Without it, a file that is taken over and deleted between two passes would never be deleted here. */
  async function recordTaken(call: PeerCall) {
    const { id } = await shareFor(call);
    const { filePath, state, replica } = asRecord(call.body);
    const file = { state: cutText(state, 64), replica: cutText(replica, 64) };
    await noteTaken?.(id, call.peerId, cutText(filePath, 4_096), file);
    return {};
  }

  async function readChunk(call: PeerCall) {
    const share = await shareFor(call);
    // The copy was whole, and is catching up with a change now.
    if (wholeCopies.get(copyKey(share.id, call.peerId))) wholeCopies.delete(copyKey(share.id, call.peerId));
    const { filePath: requested, offset: from, length: wanted } = asRecord(call.body);
    const { file, name, size, modifiedAt } = await openShared(share.path, cutText(requested, 4_096));
    try {
      const offset = Math.floor(clampNumber(from));
      const length = Math.floor(clampNumber(wanted || CHUNK_BYTES, 1, CHUNK_BYTES));
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, offset);
      const end = offset + bytesRead;
      const eof = end >= size;
      const filePath = typeof requested === "string" && requested !== "" ? requested : name;
      const parts = `${share.id}:${filePath}:${call.peerId}`;
      record({
        transferId: sha256Hex(parts).slice(0, 32),
        shareId: share.id,
        name,
        direction: "upload",
        bytesTransferred: end,
        bytesTotal: size,
        route: "direct",
        peerLabel: (await nameOf(call.peerId)) ?? `Peer ${call.peerId.slice(0, 8)}`,
      });
      const dataBase64 = buffer.toString("base64", 0, bytesRead);
      return { shareId: share.id, filePath, offset, totalSize: size, modifiedAt, dataBase64, eof };
    } finally {
      await file.close();
    }
  }

  /** The file piece by piece. One that is changed meanwhile would be a mixture of both versions, and fails. */
  async function* chunksOf(
    download: Download,
    onTime: (modifiedAt: number) => void = () => undefined,
  ): AsyncGenerator<Buffer> {
    const { session, node, shareId, filePath, destPath, memberId, peerLabel = "Connected peer" } = download;
    const transferId = randomUUID();
    let offset = 0;
    let first: Record<string, unknown> | undefined;
    let isWhole = false;
    try {
      for (let eof = false; !eof; ) {
        const body = { shareId, filePath, offset, length: CHUNK_BYTES, ...(memberId ? { memberId } : {}) };
        const reply = asRecord(await node.request(session, "share.readChunk", body));
        const chunk = Buffer.from(cutText(reply.dataBase64, CHUNK_BYTES * 2), "base64");
        first ??= reply;
        const total = clampNumber(first.totalSize);
        offset += chunk.length;
        // A peer that never comes to an end would fill the memory.
        if (chunk.length > CHUNK_BYTES || offset > total)
          throw new Error("The peer sent more than the file holds.");
        if (reply.modifiedAt !== first.modifiedAt || reply.totalSize !== first.totalSize)
          throw new Error("The file was changed while it was sent.");
        yield chunk;
        eof = reply.eof === true || chunk.length === 0;
        if (eof && offset < total) throw new Error("The peer sent less than the file holds.");
        record({
          transferId,
          shareId,
          name: basename(filePath) || (destPath ? basename(destPath) : "") || "file",
          direction: "download",
          bytesTransferred: offset,
          bytesTotal: total,
          route: "direct",
          peerLabel,
        });
      }
      isWhole = true;
      if (typeof first?.modifiedAt === "number") onTime(first.modifiedAt);
    } finally {
      if (!isWhole) forget(transferId);
    }
  }

  return {
    name: "wsp3",
    async publish(share) {
      if (!isPeerConnected()) throw new Error("The sharing engine is waiting for a WSP/3 listener.");
      shares.set(share.id, structuredClone(share));
    },
    async revokeMember(shareId, memberId) {
      const id = memberId.toLowerCase();
      revoked.set(shareId, (revoked.get(shareId) ?? new Set()).add(id));
      const share = shares.get(shareId);
      if (!share) return;
      const members = share.members.filter((member) => member.memberId.toLowerCase() !== id);
      shares.set(shareId, { ...share, members });
    },
    async remove(shareId) {
      shares.delete(shareId);
      revoked.delete(shareId);
    },
    /** Up to date only while peers are connected that may read it, and each has reported a whole copy. */
    async status(shareId) {
      const share = shares.get(shareId);
      if (!share) return "offline";
      const copies: (boolean | undefined)[] = [];
      for (const { peerId } of getNode()?.liveSessions() ?? [])
        if (await isMember(share, peerId)) copies.push(wholeCopies.get(copyKey(shareId, peerId)));
      if (copies.length === 0) return "offline";
      if (copies.includes(false)) return "incomplete";
      return copies.includes(undefined) ? "syncing" : "synced";
    },
    transfers() {
      log = log.filter((transfer) => isDone(transfer) || now() - transfer.at < ABANDONED_MS);
      return log.map(({ at: _, told: __, ...transfer }) => transfer);
    },
    handlers: () => ({
      "share.list": list,
      "share.browse": browse,
      "share.readChunk": readChunk,
      "share.copied": recordCopy,
      "share.taken": recordTaken,
    }),

    async downloadFromPeer(download) {
      const chunks: Buffer[] = [];
      for await (const chunk of chunksOf(download)) chunks.push(chunk);
      const bytes = Buffer.concat(chunks);
      if (download.destPath) await writeOwnerFile(download.destPath, bytes);
      return { bytes, size: bytes.length, sha256: sha256Hex(bytes) };
    },

    async copyFromPeer(download) {
      let modifiedAt: number | undefined;
      const chunks = chunksOf(download, (time) => {
        modifiedAt = time;
      });
      await writeOwnerFile(download.destPath, chunks);
      const { size } = await stat(download.destPath);
      return { size, ...(modifiedAt !== undefined && { modifiedAt }) };
    },
  };
}
