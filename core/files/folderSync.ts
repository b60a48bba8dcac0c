/**
 * Keeps one shared folder in step with another device's. Each device changes its own files alone: it looks at what the
 * other one has, and takes over what has changed there since both agreed.
 */
import { chmod, mkdir, rm, rmdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { asRecord, clampNumber, cutText, textList } from "#common/normalise.ts";
import { readFreeBytes } from "#node/diskRoom.ts";
import { diskFullError, isCodedError } from "#node/errors.ts";
import { isMissing } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { COPY_LIMITS, listTree, MAX_TREE_DEPTH, MAX_TREE_ENTRIES, type Tree } from "./listTree.ts";
import type { Download, Wsp3ShareEngine } from "./shareEngine.ts";
import type { Agreement, SyncAgreements } from "./syncAgreements.ts";
import {
  CHANGED_MEANWHILE,
  haveSameContent,
  placeOf,
  removeFile,
  removeInterrupted,
  renewFile,
  takeFile,
} from "./syncedFiles.ts";
import {
  type Agreed,
  type FileState,
  isFarTooSmall,
  planStep,
  type Step,
  stateOf,
  stateOfEntry,
} from "./syncPlan.ts";
import type { Trash } from "./trash.ts";
import type { FileShareRecord, MissingFiles, ShareState } from "./types.ts";

/** One of the user's other devices, while it is connected. */
export type Source = Required<Pick<Download, "node" | "session" | "peerLabel">>;

/** With `from`, it is the copy of another device's share. */
export type SyncedShare = Pick<FileShareRecord, "id" | "path" | "kind" | "from">;

export interface FolderSyncOptions {
  readonly engine: Pick<Wsp3ShareEngine, "copyFromPeer">;
  readonly agreements: SyncAgreements;
  /** What this device is called. */
  readonly ownName: () => Promise<string>;
  /** Hears what the user is asked for, and that there is nothing to ask any more. */
  readonly ask: (shareId: string, missing: MissingFiles | undefined) => void;
  /** For what another device has deleted. */
  readonly trash: Trash;
  readonly onRemoved?: (shareId: string, removed: MissingFiles) => unknown;
  readonly readFree?: (folder: string) => number;
}

/** A peer that never comes to a last page is cut off. */
const MAX_PAGES = 100;
/**
 * A computer that was put back from a backup has older files than this one, and takes the newer ones with its own passes.
 * What is older for longer was put there on purpose.
 */
const OLDER_PASSES = 6;
/** So many that are deleted there in one pass are followed by others: a slow disk takes a while to delete a folder. */
const MANY_DELETED = 10;
/** Of the files that were changed here, in one pass. */
const MOST_REPEATED = 100;
/** Smaller files do not wait for larger ones. */
const LARGE_BYTES = 4 * 1024 * 1024;
/** Files that come by themselves leave so much of the disk free: on a full one nobody could save anything. */
const KEPT_FREE = 1024 ** 3;

/** A device of an earlier version lists the beginning of a share, and does not say whether there is more. */
const mayBeCut = (entries: readonly Record<string, unknown>[]) =>
  entries.length >= MAX_TREE_ENTRIES ||
  entries.some(({ type, path }) => type === "directory" && String(path).split("/").length >= MAX_TREE_DEPTH);

async function listShare({ node, session }: Source, shareId: string) {
  const entries: Record<string, unknown>[] = [];
  const leftOut = new Set<FileState>();
  let replica = "";
  for (let page = 0, offset = 0; page < MAX_PAGES; page++) {
    const reply = asRecord(await node.request(session, "share.browse", { shareId, offset }));
    if (!Array.isArray(reply.entries)) break;
    replica = cutText(reply.replica, 64);
    entries.push(...reply.entries.map(asRecord));
    for (const state of textList(reply.leftOut, MAX_TREE_ENTRIES, 64)) leftOut.add(state);
    if (typeof reply.next !== "number")
      return { entries, leftOut, replica, isWhole: !(reply.truncated ?? mayBeCut(entries)) };
    offset = reply.next;
  }
  return { entries, leftOut, replica, isWhole: false };
}

interface SyncedFile {
  readonly state: FileState;
  readonly size: number;
  readonly modifiedAt: number;
}

interface Side {
  readonly files: Map<string, SyncedFile>;
  readonly folders: Set<string>;
  /** The states of what is there and not shared. */
  readonly leftOut: ReadonlySet<FileState>;
  /** Whether a file that is not listed does not exist. */
  readonly isWhole: boolean;
}

const sideOf = ({ entries, leftOut, truncated }: Tree): Side => ({
  files: new Map(
    entries
      .filter(({ type }) => type === "file")
      .map(({ path, sizeBytes: size = 0, modifiedAt = 0 }) => [
        path,
        { size, modifiedAt, state: stateOf(size, modifiedAt) },
      ]),
  ),
  folders: new Set(entries.filter(({ type }) => type === "folder").map(({ path }) => path)),
  leftOut: new Set(leftOut.map(stateOfEntry)),
  isWhole: !truncated,
});

function readSide({ entries, leftOut, isWhole }: Awaited<ReturnType<typeof listShare>>, root: string) {
  const there: Side = { files: new Map(), folders: new Set(), leftOut, isWhole };
  let isComplete = isWhole;
  for (const { path: given, type, size: bytes, modifiedAt: time } of entries) {
    const path = cutText(given, 4_096);
    const [size, modifiedAt] = [clampNumber(bytes), clampNumber(time)];
    if (!placeOf(root, path)) isComplete = false;
    else if (type === "file") there.files.set(path, { size, modifiedAt, state: stateOf(size, modifiedAt) });
    else there.folders.add(path);
  }
  return { there, isComplete };
}

/** Copies of earlier versions bear the second of the change alone, and nobody could write to them. */
function isEarlierCopy(one: SyncedFile | undefined, other: SyncedFile | undefined): boolean {
  if (one === undefined || other === undefined || one.size !== other.size) return false;
  const seconds = [one, other].map(({ modifiedAt }) => Math.floor(modifiedAt / 1_000));
  return seconds[0] === seconds[1] && [one, other].some(({ modifiedAt }) => modifiedAt % 1_000 === 0);
}

interface Pass {
  readonly root: string;
  readonly here: Side;
  readonly there: Side;
  readonly agreement: Agreement;
}

/** A file's state, or the agreed one where only its time was cut, as many backups and some disks do. */
function matchAgreed(file: SyncedFile | undefined, agreed: FileState | undefined): FileState | undefined {
  if (!file || agreed === undefined || file.modifiedAt % 1_000 !== 0) return file?.state;
  const [size, modifiedAt = 0] = agreed.split(" ").map(Number);
  const cut = modifiedAt - file.modifiedAt;
  return file.size === size && cut >= 0 && cut < 2_000 ? agreed : file.state;
}

/** A file that only got a name that is not shared is no deleted one: the other side keeps its own. */
const stateUnlessLeftOut = ({ files, leftOut }: Side, path: string, agreed: FileState | undefined) =>
  agreed !== undefined && !files.has(path) && leftOut.has(agreed) ? undefined : agreed;

/** Whether the version there is older than the one here. */
const isOlder = ({ here, there }: Pass, path: string) =>
  (there.files.get(path)?.modifiedAt ?? 0) < (here.files.get(path)?.modifiedAt ?? 0);

const keysOf = (...maps: readonly { keys(): Iterable<string> }[]) =>
  new Set(maps.flatMap((map) => [...map.keys()]));

export function createFolderSync({
  engine,
  agreements,
  ownName,
  ask,
  trash,
  onRemoved = () => undefined,
  readFree = readFreeBytes,
}: FolderSyncOptions) {
  /** By share and peer: what was missing there in the last pass. A file that is being replaced is missing for a moment. */
  const missingBefore = new Map<string, ReadonlySet<string>>();
  /** By share and peer: what was deleted here in the last pass, and not there yet. */
  const goneBefore = new Map<string, ReadonlySet<string>>();
  /** By share: the disk and number of the folder that held its files last. */
  const heldIn = new Map<string, string>();
  /** By share and peer: in how many passes on end a file was older there than here. */
  const older = new Map<string, ReadonlyMap<string, number>>();
  /** By share: whose missing files the user is asked for. Each answer is for that device alone. */
  const asked = new Map<string, string>();
  const answers = new Map<string, "delete" | "keep">();
  const keyOf = (shareId: string, { session }: Source) => `${shareId}:${session.peerId}`;
  const cleaned = new Set<string>();
  /** Large files under way, by their place here. */
  const arriving = new Set<string>();
  const lane = createKeyedQueue();

  async function listHere(share: SyncedShare): Promise<Side> {
    try {
      return sideOf(await listTree(share.path, COPY_LIMITS));
    } catch (failure) {
      // The shared folder itself has moved or lies on a disk that is not there; a copy is made anew.
      if (share.from === undefined || !isMissing(failure)) throw failure;
      await agreements.forget(share.id);
      await mkdir(share.kind === "folder" ? share.path : dirname(share.path), {
        recursive: true,
        mode: 0o700,
      });
      return { files: new Map(), folders: new Set(), leftOut: new Set(), isWhole: true };
    }
  }

  /** Whether so much is missing there that the user is asked first. Until then nothing is taken over either. */
  function isDoubtful({ id }: SyncedShare, source: Source, pass: Pass, missing: readonly string[]) {
    const key = keyOf(id, source);
    const states = [...pass.there.files.values()].map(({ state }) => state);
    const asks =
      missing.length > 0 && !answers.has(key) && isFarTooSmall(missing, states, pass.agreement.files);
    if (asks) {
      asked.set(id, key);
      ask(id, { count: missing.length, device: source.peerLabel });
    } else if (asked.get(id) === key) {
      asked.delete(id);
      ask(id, undefined);
    }
    return asks;
  }

  /** What is deleted of a folder that is gone there stays together. */
  function openTrash({ root, there, agreement: { folders } }: Pass) {
    const opened = new Map<string, ReturnType<Trash["open"]>>();
    return (path: string) => {
      const parts = path.split("/");
      const parents = parts.slice(0, -1).map((_, at) => parts.slice(0, at + 1).join("/"));
      const top = parents.find((folder) => folders.has(folder) && !there.folders.has(folder)) ?? path;
      const place = opened.get(top) ?? trash.open(join(root, top));
      opened.set(top, place);
      return place.put;
    };
  }

  /** Deletes what was deleted there, once a second pass has found the same. */
  async function removeMissing(
    { id }: SyncedShare,
    source: Source,
    pass: Pass,
    missing: readonly string[],
    before: ReadonlySet<string> | undefined,
  ) {
    const answer = answers.get(keyOf(id, source));
    const trashFor = openTrash(pass);
    const kept = new Map(
      [...pass.there.files].flatMap(([path, { state }]) =>
        pass.agreement.files.get(path)?.[1] === state ? [[state, path] as const] : [],
      ),
    );
    /** Of the files that are not here yet. Large ones take a while, and for some there may be no room. */
    const toCome = new Map(
      [...pass.there.files].flatMap(([path, { state }]) =>
        pass.here.files.has(path) || pass.agreement.files.has(path) ? [] : [[state, path] as const],
      ),
    );
    const fold = (path: string) => `${path}/`.normalize("NFC").toLowerCase();
    /** A file that was only moved there stays in its old place until it has come to the new one, unless it is in its way. */
    const isOnItsWay = (path: string) => {
      const next = toCome.get(pass.agreement.files.get(path)?.[1] ?? "");
      if (next === undefined) return false;
      const [old, fresh] = [fold(path), fold(next)];
      return !fresh.startsWith(old) && !old.startsWith(fresh);
    };
    /** A file that was only moved there is here in both places by now. */
    const removeMoved = async (place: string, state: FileState) => {
      const path = kept.get(state);
      if (path === undefined || !(await haveSameContent(place, join(pass.root, path)).catch(() => false)))
        return false;
      await removeFile(place, state, rm);
      return true;
    };
    let count = 0;
    for (const path of missing) {
      const state = pass.here.files.get(path)?.state;
      if (state === undefined || !before?.has(path)) continue;
      if (answer !== "keep" && isOnItsWay(path)) continue;
      const place = join(pass.root, path);
      try {
        if (answer === "keep") await renewFile(place);
        else if (!(await removeMoved(place, state))) {
          await removeFile(place, state, trashFor(path));
          count++;
        }
        pass.agreement.files.delete(path);
      } catch {
        // One that was changed just now, or can't be deleted, keeps none of the others back.
      }
    }
    answers.delete(keyOf(id, source));
    if (count > 0) await onRemoved(id, { count, device: source.peerLabel });
  }

  async function addFolders({ root, here, there, agreement: { folders } }: Pass): Promise<void> {
    for (const path of there.folders) {
      if (!here.folders.has(path) && !folders.has(path))
        await mkdir(join(root, path), { recursive: true, mode: 0o700 });
      folders.add(path);
    }
  }

  async function removeFolders({ root, here, there, agreement: { folders } }: Pass): Promise<void> {
    // The innermost first. One that still holds something stays.
    for (const path of [...folders].sort().reverse()) {
      if (there.folders.has(path)) continue;
      const isGone =
        !here.folders.has(path) ||
        (await rmdir(join(root, path)).then(
          () => true,
          () => false,
        ));
      if (isGone) folders.delete(path);
    }
  }

  /** Tells the other device from which of its versions this one goes on. */
  async function tellTaken(shareId: string, { node, session }: Source, filePath: string, state: FileState) {
    const replica = await agreements.replicaOf(shareId);
    // A device of an earlier version does not know the operation.
    await node.request(session, "share.taken", { shareId, filePath, state, replica }).catch(() => undefined);
  }

  /** Whether the other device's version is here now; not yet for a large one, which arrives beside the next passes. */
  async function take(share: SyncedShare, source: Source, pass: Pass, path: string, step: Step) {
    const { root, here, there, agreement } = pass;
    const offered = there.files.get(path);
    const before = here.files.get(path)?.state;
    const destPath = placeOf(root, path);
    if (!offered || !destPath) return false;
    if (arriving.has(destPath)) return false;
    const requireRoom = () => {
      const free = readFree(root);
      // Small ones still come, so that work on them can go on. A network's disk may not tell, and says zero.
      if (free > 0 && offered.size > Math.max(free - KEPT_FREE, free / 100)) throw diskFullError();
    };
    requireRoom();
    const run = async () => {
      // Others may have come while a large one waited for its turn.
      requireRoom();
      let taken = offered.state;
      const state = await takeFile({
        ...{ root, path: destPath, here: before },
        ...(step === "compare" && { keepAs: await ownName() }),
        ...(step === "fetch" && isOlder(pass, path) && { discard: trash.open(destPath).put }),
        fetch: async (to) => {
          const file = { ...source, shareId: share.id, filePath: path, destPath: to };
          const { size, modifiedAt = offered.modifiedAt } = await engine.copyFromPeer(file);
          taken = stateOf(size, modifiedAt);
          return { modifiedAt };
        },
      });
      agreement.files.set(path, [state, taken]);
      if (before !== undefined) agreement.replaced.set(path, before);
      void tellTaken(share.id, source, path, taken);
    };
    if (offered.size <= LARGE_BYTES) {
      await run();
      return true;
    }
    arriving.add(destPath);
    lane
      .run("large", run)
      .then(() => agreements.save(share.id))
      // The next pass finds it missing still.
      .catch(() => undefined)
      .finally(() => arriving.delete(destPath));
    return false;
  }

  return {
    /** How the two stand afterwards: `incomplete` when something can't be taken over or is not shared. */
    async sync(share: SyncedShare, source: Source): Promise<ShareState> {
      const root = share.kind === "file" ? dirname(share.path) : share.path;
      const taken = await agreements.takenBy(share.id, source.session.peerId);
      const takenBefore = [...taken];
      const listing = await listShare(source, share.id);
      const here = await listHere(share);
      const { there, isComplete } = readSide(listing, root);
      const agreement = await agreements.with(share.id, source.session.peerId, listing.replica);
      const pass: Pass = { root, here, there, agreement };
      if (!cleaned.has(share.id))
        for (const folder of ["", ...here.folders]) await removeInterrupted(join(root, folder));
      cleaned.add(share.id);

      const agreedBefore = JSON.stringify([[...agreement.files], [...agreement.folders]]);
      for (const [path, file] of takenBefore) {
        // None where the folder here was made anew just now.
        if (file.replica === listing.replica && taken.has(path))
          agreement.files.set(path, [file.state, file.state]);
        if (taken.get(path) === file) taken.delete(path);
      }
      let isWhole = isComplete && here.isWhole;
      let isSettled = true;
      const missing: string[] = [];
      const wanted: [string, Step][] = [];
      const changed: [string, FileState][] = [];
      const key = keyOf(share.id, source);
      const wasGone = goneBefore.get(key);
      const gone = new Set<string>();
      for (const path of keysOf(here.files, there.files, agreement.files)) {
        // It was put back here, and only its first deletion has been carried out there.
        if (wasGone?.has(path) && here.files.has(path) && !there.files.has(path))
          agreement.files.delete(path);
        const last = agreement.files.get(path);
        const known: Agreed | undefined = last && [
          stateUnlessLeftOut(here, path, last[0]),
          stateUnlessLeftOut(there, path, last[1]),
        ];
        const own = matchAgreed(here.files.get(path), known?.[0]);
        const other = matchAgreed(there.files.get(path), known?.[1]);
        // What was taken over meanwhile is there, and this side may have gone on with it.
        const agreed: Agreed | undefined =
          other !== undefined && taken.get(path)?.state === other ? [other, other] : known;
        const isKnown = agreed !== undefined || !isEarlierCopy(here.files.get(path), there.files.get(path));
        if (!isKnown && share.from !== undefined) await chmod(join(root, path), 0o600).catch(() => undefined);
        const step = isKnown ? planStep(own, other, agreed) : "none";
        if (step === "remove") missing.push(path);
        else if (step === "fetch" || step === "compare") wanted.push([path, step]);
        else if (step === "wait") {
          isSettled = false;
          if (own === undefined) gone.add(path);
          else if (other !== undefined) changed.push([path, other]);
        } else if (own === undefined && other === undefined) agreement.files.delete(path);
        else agreement.files.set(path, [own, other]);
      }

      // It may not have heard of it, as the line was cut: then each side would wait for the other.
      for (const [path, state] of changed.slice(0, MOST_REPEATED))
        await tellTaken(share.id, source, path, state);
      // Of a disk that is not there, nothing was deleted.
      goneBefore.set(key, here.files.size > 0 ? gone : new Set());
      const before = missingBefore.get(key);
      const mayRemove = here.isWhole && there.isWhole;
      if (mayRemove) {
        missingBefore.set(key, new Set(missing));
        if (isDoubtful(share, source, pass, missing)) return "syncing";
      }

      const { dev, ino } = await stat(root);
      if (here.files.size > 0) heldIn.set(share.id, `${dev} ${ino}`);
      // A disk that is not there leaves another, empty folder in its place. What came into that one would pass for deleted or
      // dated back once the disk is there again.
      const isEmptied = here.files.size === 0 && !isSettled && heldIn.get(share.id) !== `${dev} ${ino}`;
      if (share.kind === "folder" && !isEmptied)
        await addFolders(pass).catch(() => {
          isWhole = false;
        });
      const olderSince = older.get(key);
      const olderNow = new Map(
        wanted
          .filter(([path, step]) => step === "fetch" && isOlder(pass, path))
          .map(([path]) => [path, (olderSince?.get(path) ?? 0) + 1]),
      );
      older.set(key, olderNow);
      const sizeOf = (path: string) => there.files.get(path)?.size ?? 0;
      for (const [path, step] of wanted.sort(([a], [b]) => sizeOf(a) - sizeOf(b))) {
        // The device that shares the folder keeps its version; the other one puts its own beside it.
        if (
          isEmptied ||
          (olderNow.get(path) ?? OLDER_PASSES) < OLDER_PASSES ||
          (step === "compare" && share.from === undefined)
        ) {
          isSettled = false;
          continue;
        }
        try {
          if (!(await take(share, source, pass, path, step))) isSettled = false;
        } catch (failure) {
          // One that can't be read there or written here keeps none of the others back.
          if (isCodedError(failure) && failure.code === CHANGED_MEANWHILE) isSettled = false;
          else isWhole = false;
        }
      }
      if (mayRemove) {
        // Only at the end of a long deletion shows whether the user has to be asked, or the whole copy is gone.
        if (missing.filter((path) => !before?.has(path)).length <= MANY_DELETED)
          await removeMissing(share, source, pass, missing, before);
        await removeFolders(pass);
        if (missing.length > 0) isSettled = false;
      }
      if (JSON.stringify([[...agreement.files], [...agreement.folders]]) !== agreedBefore)
        await agreements.save(share.id);
      if (!isWhole) return "incomplete";
      if (!isSettled) return "syncing";
      return here.leftOut.size + there.leftOut.size > 0 ? "incomplete" : "synced";
    },

    /** What the user answers when very many files are missing on another device. */
    answerMissing(shareId: string, remove: boolean): void {
      const key = asked.get(shareId);
      if (key !== undefined) answers.set(key, remove ? "delete" : "keep");
    },
  };
}
export type FolderSync = ReturnType<typeof createFolderSync>;
