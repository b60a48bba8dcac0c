/**
 * What this device and each other one last agreed on, for each shared folder. Only with it a file that is missing on one
 * side is a deleted one; where it is lost, the file comes back.
 */
import { randomUUID } from "node:crypto";
import { appendFile, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { asRecord, parseJson } from "#common/normalise.ts";
import { isMissing, readJsonFile, writeOwnerFile } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { COPY_LIMITS } from "./listTree.ts";
import type { Agreed, FileState } from "./syncPlan.ts";

export interface Agreement {
  /** The other side's folder, as `replica` names it. Another one there begins with no agreement. */
  readonly replica: string;
  readonly files: Map<string, Agreed>;
  readonly folders: Set<string>;
  /** By path, what this side held until it took over the other one's version. */
  readonly replaced: Map<string, FileState>;
}

/** A file as it was here when the other side took it over. */
export interface TakenFile {
  /** Names the other side's folder. */
  readonly replica: string;
  readonly state: FileState;
}

interface ShareAgreements {
  /** Names this device's folder. One that has vanished and is filled anew gets another name. */
  readonly replica: string;
  readonly peers: Map<string, Agreement>;
  /** What the peers have taken over since the last pass. */
  readonly taken: Taken;
}

const isText = (value: unknown): value is string => typeof value === "string";

/** By peer and path. */
type Taken = Map<string, Map<string, TakenFile>>;

const lineOf = (peerId: string, path: string, { replica, state }: TakenFile) =>
  `${JSON.stringify([peerId, path, replica, state])}\n`;

function readTaken(text: string): Taken {
  const taken: Taken = new Map();
  for (const line of text.split("\n").map(parseJson)) {
    if (!Array.isArray(line) || line.length !== 4 || !line.every(isText)) continue;
    const [peerId, path, replica, state] = line as [string, string, string, string];
    taken.set(peerId, (taken.get(peerId) ?? new Map()).set(path, { replica, state }));
  }
  return taken;
}

const beginAgreement = (replica: string): Agreement => ({
  replica,
  files: new Map(),
  folders: new Set(),
  replaced: new Map(),
});

function readAgreement(value: unknown): [string, Agreement] | undefined {
  const { peerId, replica, files, folders } = asRecord(value);
  if (!isText(peerId) || !isText(replica) || !Array.isArray(files) || !Array.isArray(folders))
    return undefined;
  const known = files.filter((file): file is string[] => Array.isArray(file) && file.every(isText));
  const states = known.map(
    ([path = "", here = "", there = ""]) => [path, [here || undefined, there || undefined]] as const,
  );
  return [
    peerId,
    { ...beginAgreement(replica), files: new Map(states), folders: new Set(folders.filter(isText)) },
  ];
}

export function createSyncAgreements(folder: string) {
  const loaded = new Map<string, Promise<ShareAgreements>>();
  const writing = createKeyedQueue();
  /** Ends when what was forgotten is off the disk. A pass may begin meanwhile. */
  let forgetting: Promise<unknown> = Promise.resolve();
  /** A share's id comes from another device. */
  const fileOf = (shareId: string) => join(folder, `${sha256Hex(shareId).slice(0, 32)}.json`);
  const takenFileOf = (shareId: string) => `${fileOf(shareId)}l`;

  const save = (shareId: string): Promise<void> =>
    writing.run(shareId, async () => {
      const { replica, peers, taken } = await load(shareId);
      const known = [...peers].map(([peerId, agreement]) => ({
        peerId,
        replica: agreement.replica,
        files: [...agreement.files].map(([path, states]) => [path, ...states.map((state = "") => state)]),
        folders: [...agreement.folders],
      }));
      const lines = [...taken].flatMap(([peerId, files]) =>
        Array.from(files, ([path, file]) => lineOf(peerId, path, file)),
      );
      await writeOwnerFile(fileOf(shareId), JSON.stringify({ replica, peers: known }));
      await writeOwnerFile(takenFileOf(shareId), lines.join(""));
    });

  async function read(shareId: string): Promise<ShareAgreements> {
    await forgetting;
    const { replica, peers } = asRecord(await readJsonFile(fileOf(shareId)));
    if (!isText(replica) || !Array.isArray(peers))
      return { replica: randomUUID(), peers: new Map(), taken: new Map() };
    const lines = await readFile(takenFileOf(shareId), "utf8").catch((failure) => {
      if (isMissing(failure)) return "";
      throw failure;
    });
    return {
      replica,
      peers: new Map(peers.map(readAgreement).filter((one) => one !== undefined)),
      taken: readTaken(lines),
    };
  }

  function load(shareId: string): Promise<ShareAgreements> {
    const known = loaded.get(shareId);
    if (known !== undefined) return known;
    const reading = read(shareId);
    loaded.set(shareId, reading);
    // What could not be read is tried again, and counts as unknown only when there is none.
    reading.catch(() => loaded.delete(shareId));
    return reading;
  }

  /** By path. */
  async function takenBy(shareId: string, peerId: string): Promise<Map<string, TakenFile>> {
    const { taken } = await load(shareId);
    const known = taken.get(peerId) ?? new Map<string, TakenFile>();
    taken.set(peerId, known);
    return known;
  }

  return {
    save,
    takenBy,
    /**
     * On the disk at once. Either device may be switched off before the next pass, and without this a later change or
     * deletion on the other one would never be told from a file that only differs.
     */
    async noteTaken(shareId: string, peerId: string, path: string, file: TakenFile): Promise<void> {
      const agreement = (await load(shareId)).peers.get(peerId);
      const isKnown = agreement?.files.get(path)?.every((state) => state === file.state);
      // A peer whose change can't be taken over here, as the disk is full, says it again with each pass.
      // A peer that looked here before its newer version came still names the old one. What was deleted since would come back.
      const isOutdated = agreement?.replaced.get(path) === file.state;
      if ((isKnown || isOutdated) && agreement?.replica === file.replica) return;
      const taken = await takenBy(shareId, peerId);
      if (taken.size >= COPY_LIMITS.maxEntries) return;
      taken.set(path, file);
      await writing.run(shareId, () =>
        appendFile(takenFileOf(shareId), lineOf(peerId, path, file), { mode: 0o600 }),
      );
    },
    replicaOf: async (shareId: string) => (await load(shareId)).replica,
    async with(shareId: string, peerId: string, replica: string): Promise<Agreement> {
      const { peers } = await load(shareId);
      const known = peers.get(peerId);
      if (known?.replica === replica) return known;
      const agreement = beginAgreement(replica);
      peers.set(peerId, agreement);
      return agreement;
    },
    /** The folder here gets another name, and nobody takes what differs or is missing in it for a change or a deletion. */
    async forget(shareId: string): Promise<void> {
      const earlier = await load(shareId).catch(() => undefined);
      for (const files of earlier?.taken.values() ?? []) files.clear();
      loaded.set(shareId, Promise.resolve({ replica: randomUUID(), peers: new Map(), taken: new Map() }));
      await save(shareId);
    },
    /** For a device that is let in, maybe once more: what it and the others did while apart is no change of their files. */
    async forgetAll(): Promise<void> {
      loaded.clear();
      const removing = rm(folder, { recursive: true, force: true });
      forgetting = removing.catch(() => undefined);
      await removing;
    },
  };
}
export type SyncAgreements = ReturnType<typeof createSyncAgreements>;
