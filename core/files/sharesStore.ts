/** The user's file shares: what is shared with whom and until when. Serving them is the share engine's work. */
import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import { capList, cutText, isRecord, oneOf } from "#common/normalise.ts";
import { pluralize } from "#common/text.ts";
import { ShareError } from "./errors.ts";
import { COPY_LIMITS, listTree, type ShareFiles, shareFiles, type Tree } from "./listTree.ts";
import { createOfflineEngine } from "./offlineEngine.ts";
import { createSharesFile } from "./sharesFile.ts";
import {
  type FileShareDetail,
  type FileShareEngine,
  type FileShareMember,
  type FileShareRecord,
  type FileShareSummary,
  type FileShareTransfer,
  type MissingFiles,
  OWN_DEVICES,
  SHARE_STATES,
  type ShareKind,
  type ShareState,
} from "./types.ts";

/**
 * It also matches HANDLE, so createShare has to compare against it before the pattern is tried.
 */
export const MY_DEVICES = "@my-devices";
const HANDLE = /^@[a-z0-9][a-z0-9_.-]{1,63}$/i;
/**
 * `noted` puts new entries in front and cuts at the end, so the oldest ones drop out.
 */
const MAX_ACTIVITY = 50;
const MAX_TRANSFERS = 100;
/** So many of the files that are not shared are named. */
const MAX_LEFT_OUT = 5;

export interface NewShare {
  readonly absolutePath: string;
  readonly withHandle: string;
  readonly expiresAt?: string | undefined;
  /**
   * Left out, it counts as true. It has no effect for the user's own devices, which may always
   * contribute.
   */
  readonly readOnly?: boolean | undefined;
}

/**
 * A field left undefined keeps what is stored, so either setting can be changed alone.
 */
export interface MemberChange {
  readonly shareId: string;
  /**
   * The stored form, matched exactly: the handle in lower case, or OWN_DEVICES.
   */
  readonly memberId: string;
  readonly readOnly?: boolean | undefined;
  /** null lets the access last. */
  readonly expiresAt?: string | null | undefined;
}

export interface SharesStoreOptions {
  readonly filePath: string;
  readonly engine?: FileShareEngine;
  /** Drops what this device and the user's other ones had agreed on for a share. */
  readonly forgetAgreements?: (shareId: string) => Promise<void>;
  /**
   * Milliseconds since the epoch. Expiry checks and the times in the records both use it.
   */
  readonly now?: () => number;
  readonly isIndexed?: (path: string) => boolean | Promise<boolean>;
  readonly files?: ShareFiles;
}

export type SharesStore = ReturnType<typeof createSharesStore>;

/**
 * The stored list is the truth and the engine follows it: a method first writes through `change`,
 * then tells the engine through `attempt`, so an engine that fails never undoes or blocks a stored
 * change. Methods that list, publish or create shares call `sweep` first, so members whose time is
 * up are gone before anything is read or handed on.
 */
export function createSharesStore({
  filePath,
  engine = createOfflineEngine(),
  forgetAgreements = async () => undefined,
  now = Date.now,
  isIndexed = () => false,
  files = shareFiles,
}: SharesStoreOptions) {
  if (!filePath) throw new Error("createSharesStore requires filePath");
  // A callback given to `change` returns a pair: the next list, and the value that the caller of
  // `change` gets back.
  const { load, change } = createSharesFile(filePath);
  /** How the copies of other devices' shares stand. Until the first pass after a start, nothing is known. */
  const copyStates = new Map<string, ShareState>();
  // By share id and in memory only, so it is empty after a start until `setMissing` fills it.
  const missingFiles = new Map<string, MissingFiles>();

  // Returns a new record and leaves the given one alone. With 50 entries present, one more pushes
  // out the last.
  const noted = (share: FileShareRecord, text: string): FileShareRecord => ({
    ...share,
    activity: [{ at: new Date(now()).toISOString(), text }, ...share.activity].slice(0, MAX_ACTIVITY),
  });

  function find(shares: readonly FileShareRecord[], shareId: string): FileShareRecord {
    const share = shares.find(({ id }) => id === shareId);
    if (!share) throw new ShareError("SHARE_NOT_FOUND", "That share does not exist.");
    return share;
  }

  // Returns the very object in `members`, which lets callers pick it out again by identity.
  function findMember(share: FileShareRecord, memberId: string): FileShareMember {
    const member = share.members.find((known) => known.memberId === memberId);
    if (!member) throw new ShareError("MEMBER_NOT_FOUND", "That person is not part of this share.");
    return member;
  }

  const replace = (shares: readonly FileShareRecord[], next: FileShareRecord) =>
    shares.map((share) => (share.id === next.id ? next : share));

  function checkExpiry(expiresAt: string): void {
    // The negated comparison also catches text that is no date: it parses to NaN, and NaN > now()
    // is false. With `<=` such text would pass. An end equal to now is refused as well, since
    // `sweep` would count it as ended.
    if (!(Date.parse(expiresAt) > now()))
      throw new ShareError("EXPIRY_INVALID", "The access end time must be a date and time in the future.");
  }

  /** The share engine's trouble is never the store's. */
  const attempt = async (call: () => unknown): Promise<boolean> => {
    try {
      // The await has to stand inside the try, or a rejected promise would get past the catch.
      await call();
      return true;
    } catch {
      return false;
    }
  };

  // Takes members whose time is up out of the stored shares, with a note for each, then has the
  // engine revoke them.
  async function sweep(): Promise<void> {
    const hasEnded = ({ expiresAt }: FileShareMember) =>
      expiresAt !== undefined && Date.parse(expiresAt) <= now();
    // The ids are collected before the members are filtered out, because revokeMember needs them
    // when the records no longer hold them.
    const ended = await change((shares) => {
      const gone = shares.flatMap(({ id, members }) =>
        members.filter(hasEnded).map(({ memberId }) => ({ id, memberId })),
      );
      if (gone.length === 0) return [shares, gone];
      const kept = shares.map((share) => {
        const left = { ...share, members: share.members.filter((member) => !hasEnded(member)) };
        // Starts from the share without its ended members and adds one note for each of them. With
        // two ended members there are two new entries, the later one on top; with none, `left`
        // comes back without a note.
        return share.members
          .filter(hasEnded)
          .reduce((next, { handle }) => noted(next, `Access for ${handle} ended`), left as FileShareRecord);
      });
      return [kept, gone];
    });
    // Runs after the list is stored. One revocation that fails does not keep the others from being
    // tried.
    for (const { id, memberId } of ended) await attempt(() => engine.revokeMember(id, memberId));
  }

  async function stateOf({ id, from }: FileShareRecord): Promise<ShareState> {
    // The engine is not asked about a share received from another device; its state is what
    // `setCopyState` last recorded.
    if (from !== undefined) return copyStates.get(id) ?? "offline";
    try {
      return oneOf(await engine.status(id), SHARE_STATES, "offline");
    } catch {
      return "offline";
    }
  }

  async function summarise(share: FileShareRecord): Promise<FileShareSummary> {
    // The badge below depends on it: an own share that is offline shows as private-device, while a
    // received one shows as private-synced even when offline.
    const syncState = await stateOf(share);
    const missing = missingFiles.get(share.id);
    return {
      ...(missing && { missing }),
      ...(share.from !== undefined && { from: share.from }),
      shareId: share.id,
      name: share.name,
      memberCount: share.members.length,
      planeBadge: syncState === "offline" && share.from === undefined ? "private-device" : "private-synced",
      syncState,
      folderSync: share.folderSync,
      kind: share.kind,
      askable: await isIndexed(share.path),
    };
  }

  async function kindOf(path: string): Promise<ShareKind> {
    // Whatever makes stat fail, the caller gets PATH_MISSING.
    const info = await files.stat(path).catch(() => {
      throw new ShareError("PATH_MISSING", "That file or folder no longer exists.");
    });
    if (info.isDirectory()) return "folder";
    if (info.isFile()) return "file";
    throw new ShareError("PATH_UNSUPPORTED", "Only files and folders can be shared.");
  }

  return {
    // Everything that can be refused is checked before the list is touched, so a bad handle, end
    // time or path leaves no record behind. Sharing a path again adds a member to its existing
    // share.
    async createShare({ absolutePath, withHandle, expiresAt, readOnly = true }: NewShare) {
      const folderSync = withHandle === MY_DEVICES;
      if (!folderSync && !HANDLE.test(withHandle))
        throw new ShareError("HANDLE_INVALID", "Enter a handle that starts with @, such as @river.");
      if (expiresAt !== undefined) checkExpiry(expiresAt);
      const kind = await kindOf(absolutePath);
      // A member whose access has ended must be gone before membership is looked up below.
      // Otherwise inviting them again would find them present and add nothing.
      await sweep();

      const member: FileShareMember = {
        memberId: folderSync ? OWN_DEVICES : withHandle.toLowerCase(),
        handle: folderSync ? "Your other devices" : withHandle,
        permission: folderSync || !readOnly ? "contribute" : "read",
        ...(expiresAt === undefined ? {} : { expiresAt }),
      };
      const note = folderSync
        ? "Folder sync with your other devices started"
        : `Shared with ${withHandle}${readOnly ? " (read only)" : ""}`;

      const { share, isNew } = await change((shares) => {
        const known = shares.find(({ path }) => path === absolutePath);
        // basename gives an empty string for a root such as "/", and the whole path then serves as
        // the name.
        const base: FileShareRecord = known ?? {
          id: randomUUID(),
          name: basename(absolutePath) || absolutePath,
          path: absolutePath,
          kind,
          folderSync,
          createdAt: new Date(now()).toISOString(),
          members: [],
          activity: [],
        };
        // Someone already in the share keeps their permission and end time, and no note is added;
        // `updateMember` is the way to change those.
        const isMember = base.members.some(({ memberId }) => memberId === member.memberId);
        const joined = isMember ? base : noted({ ...base, members: [...base.members, member] }, note);
        // Once on, folder sync stays on when the same path is later shared with a handle.
        const next = { ...joined, folderSync: joined.folderSync || folderSync };
        return [known ? replace(shares, next) : [...shares, next], { share: next, isNew: !isMember }];
      });

      // The devices may have had access before. What they did with their copies since then is no change of these files.
      if (isNew && folderSync) await attempt(() => forgetAgreements(share.id));
      // The engine goes on refusing whom it was once told to, also when it is told of them anew.
      if (isNew) await attempt(() => engine.remove(share.id));
      // A failed publish does not fail the call. The share is stored, the activity says that it is
      // waiting, and `publishAll` offers it to the engine again.
      if (!(await attempt(() => engine.publish(share))))
        await change((shares) => {
          const waiting = "Saved on this computer; waiting for the sharing engine to connect";
          return [shares.map((other) => (other.id === share.id ? noted(other, waiting) : other)), undefined];
        });
      return { shareId: share.id };
    },

    async listShares() {
      await sweep();
      // The summaries are made side by side but come back in stored order.
      return { shares: await Promise.all((await load()).map(summarise)) };
    },

    async getShareStatus(shareId: string) {
      await sweep();
      return { shareId, syncState: await stateOf(find(await load(), shareId)) };
    },

    async getShare(shareId: string): Promise<FileShareDetail> {
      await sweep();
      const share = find(await load(), shareId);
      const nothing: Tree = { entries: [], leftOut: [], truncated: false, totalBytes: 0 };
      // Two walks with different limits: this one gives the tree and size to show, the next
      // applies COPY_LIMITS to find what is left out. If a walk fails, `nothing` stands in, so the
      // members and activity of a share whose folder is gone can still be shown.
      const tree = await listTree(share.path, { files }).catch(() => nothing);
      const { leftOut } = await listTree(share.path, { ...COPY_LIMITS, files }).catch(() => nothing);
      // Files first: few miss a tool's folder.
      const names = leftOut.sort((a, b) => a.type.localeCompare(b.type)).map(({ path }) => path);
      // `count` covers everything left out while `names` stops at five: with 12 left out, the
      // count is 12 beside five names. With none, the field is absent.
      return {
        ...(await summarise(share)),
        path: share.path,
        sizeBytes: tree.totalBytes,
        members: [...share.members],
        tree: tree.entries.map(({ modifiedAt: _, ...entry }) => entry),
        treeTruncated: tree.truncated,
        ...(names.length > 0 && { leftOut: { count: names.length, names: names.slice(0, MAX_LEFT_OUT) } }),
        activity: [...share.activity],
      };
    },

    async updateMember({ shareId, memberId, readOnly, expiresAt }: MemberChange) {
      const share = await change((shares) => {
        const known = find(shares, shareId);
        const member = findMember(known, memberId);
        // Only a new end is checked; null and undefined need no date.
        if (typeof expiresAt === "string") checkExpiry(expiresAt);
        // The old end is split off, because spreading the whole member would bring it back when
        // null is meant to clear it.
        const { expiresAt: end, ...lasting } = member;
        // With a stored end of June, undefined keeps June, null removes it, and a later date
        // replaces it.
        const until = expiresAt === undefined ? end : expiresAt;
        const changed: FileShareMember = {
          ...lasting,
          ...(readOnly === undefined ? {} : { permission: readOnly ? "read" : "contribute" }),
          ...(until ? { expiresAt: until } : {}),
        };
        // Works by identity, as `findMember` returned the object from this same array.
        const members = known.members.map((other) => (other === member ? changed : other));
        const next = noted({ ...known, members }, `Access for ${member.handle} changed`);
        return [replace(shares, next), next];
      });
      // The whole updated record is published, not just the changed member.
      await attempt(() => engine.publish(share));
      return { updated: true as const };
    },

    async removeMember({ shareId, memberId }: { shareId: string; memberId: string }) {
      // The share itself stays, even when its last member goes.
      await change((shares) => {
        const share = find(shares, shareId);
        const member = findMember(share, memberId);
        const members = share.members.filter((other) => other !== member);
        return [replace(shares, noted({ ...share, members }, `${member.handle} was removed`)), undefined];
      });
      await attempt(() => engine.revokeMember(shareId, memberId));
      return { removed: true as const };
    },

    async removeShare(shareId: string) {
      // Hands back the removed record, since `from` is needed after the share has left the list.
      const { from } = await change((shares) => {
        const share = find(shares, shareId);
        return [shares.filter((other) => other !== share), share];
      });
      // A copy may come back. What was done with its files until then is no change of the original ones.
      if (from !== undefined) await attempt(() => forgetAgreements(shareId));
      await attempt(() => engine.remove(shareId));
      return { removed: true as const };
    },

    async listTransfers(): Promise<{ transfers: FileShareTransfer[] }> {
      // Stays undefined when the engine fails, and capList is then given that.
      let records: unknown;
      await attempt(async () => {
        records = await engine.transfers();
      });
      return { transfers: capList(records, MAX_TRANSFERS, readTransfer) };
    },

    /** Hands every stored share to the engine, which forgets them when the application ends. */
    async publishAll(): Promise<void> {
      await sweep();
      // Received copies are skipped; only the user's own shares are published. They go one by one,
      // and a failure does not stop the rest.
      for (const share of await load())
        if (share.from === undefined) await attempt(() => engine.publish(share));
    },

    /** The user's own shares that their other devices may change, too. */
    async listSynced(): Promise<readonly FileShareRecord[]> {
      await sweep();
      return (await load()).filter(
        ({ from, members }) =>
          from === undefined &&
          members.some(({ memberId, permission }) => memberId === OWN_DEVICES && permission === "contribute"),
      );
    },

    setMissing(shareId: string, missing: MissingFiles | undefined): void {
      // Passing undefined clears the entry, and the summary then has no `missing` field.
      if (missing) missingFiles.set(shareId, missing);
      else missingFiles.delete(shareId);
    },

    /** Tells the user where the files are that another device has deleted. */
    noteRemoved: (shareId: string, { count, device }: MissingFiles) =>
      change((shares) => {
        const text = `Deleted on ${device}: ${pluralize(count, "file")}, now in this computer's trash`;
        // An unknown id matches no share and adds no note.
        return [shares.map((share) => (share.id === shareId ? noted(share, text) : share)), undefined];
      }),

    setCopyState: (shareId: string, state: ShareState): void => void copyStates.set(shareId, state),

    /**
     * All that one of the user's other devices shares now, as it is kept here: at `path`, or `apart` where another share
     * lies there. It stays in its place when its device gets another name. What the device no longer shares leaves the
     * list, not the disk.
     */
    receive: (
      { from, origin }: { from: string; origin: string },
      received: readonly (Pick<FileShareRecord, "id" | "name" | "kind" | "path"> & { apart: string })[],
    ) =>
      change((shares) => {
        // `origin` identifies the device across renames; `from` is only its current name.
        const known = shares.filter((share) => share.origin === origin);
        // What is shared anew, or by a device with the name of one that is gone, goes on with the files that lie there.
        const others = shares.filter((share) =>
          share.origin === origin ? received.some(({ id }) => id === share.id) : share.from !== from,
        );
        // Not every system tells upper case from lower.
        const taken = new Set(others.map(({ path }) => path.toLowerCase()));
        const copies = received.map(({ apart, ...one }): FileShareRecord => {
          const copy = known.find(({ id }) => id === one.id);
          // An unchanged copy must stay the same object, because the check for changes below
          // compares by identity. Only a new device name makes a new record.
          if (copy) return copy.from === from ? copy : { ...copy, from };
          // If "/home/Docs" is taken and "/home/docs" arrives, the new share goes to `apart`.
          const path = taken.has(one.path.toLowerCase()) ? apart : one.path;
          // Added at once, so that two shares in the same batch can't both claim one path.
          taken.add(path.toLowerCase());
          const createdAt = new Date(now()).toISOString();
          const share = {
            ...one,
            path,
            from,
            origin,
            folderSync: true,
            createdAt,
            members: [],
            activity: [],
          };
          return noted(share, `Received from ${from}`);
        });
        // True when nothing was added, dropped or renamed: equal counts, and each copy is an
        // object already in `known`. The list is then handed back as it was.
        if (known.length === copies.length && copies.every((copy) => known.includes(copy)))
          return [shares, known];
        // Other shares keep their order and this device's copies move to the end. Those missing
        // from `received` drop out here.
        return [[...shares.filter((share) => share.origin !== origin), ...copies], copies];
      }),
  };
}

/**
 * Engine records arrive untyped, so each field is converted or given a fallback.
 */
function readTransfer(value: unknown): FileShareTransfer {
  const record = isRecord(value) ? value : {};
  // Text that is no number and negative counts become 0: "abc" gives NaN, then 0; -5 gives 0; "12"
  // gives 12.
  const bytes = (count: unknown) => Math.max(0, Number(count) || 0);
  return {
    transferId: String(record.transferId),
    ...(record.shareId === undefined ? {} : { shareId: String(record.shareId) }),
    name: cutText(record.name, 240) || "Transfer",
    direction: record.direction === "upload" ? "upload" : "download",
    bytesTransferred: bytes(record.bytesTransferred),
    bytesTotal: bytes(record.bytesTotal),
    route: oneOf(record.route, ["direct", "relay"], "unknown"),
    peerLabel: cutText(record.peerLabel, 120) || "Another device",
  };
}
