/**
 * What this device and each other one last agreed on, for each shared folder. Only with it a file that is missing on one
 * side is a deleted one; where it is lost, the file comes back.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { asRecord } from "#common/normalise.ts";
import { readJsonFile, writeOwnerFile } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { Agreed, FileState } from "./syncPlan.ts";

export interface Agreement {
  /** The other side's folder, as `replica` names it. Another one there begins with no agreement. */
  readonly replica: string;
  readonly files: Map<string, Agreed>;
  readonly folders: Set<string>;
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
}

const isText = (value: unknown): value is string => typeof value === "string";

function readAgreement(value: unknown): [string, Agreement] | undefined {
  const { peerId, replica, files, folders } = asRecord(value);
  if (!isText(peerId) || !isText(replica) || !Array.isArray(files) || !Array.isArray(folders))
    return undefined;
  const known = files.filter((file): file is string[] => Array.isArray(file) && file.every(isText));
  const states = known.map(
    ([path = "", here = "", there = ""]) => [path, [here || undefined, there || undefined]] as const,
  );
  return [peerId, { replica, files: new Map(states), folders: new Set(folders.filter(isText)) }];
}

export function createSyncAgreements(folder: string) {
  const loaded = new Map<string, Promise<ShareAgreements>>();
  /** By share and peer: what the peer has taken over since the last pass, by path. */
  const taken = new Map<string, Map<string, TakenFile>>();
  /** A share's id comes from another device. */
  const fileOf = (shareId: string) => join(folder, `${sha256Hex(shareId).slice(0, 32)}.json`);

  async function save(shareId: string): Promise<void> {
    const { replica, peers } = await load(shareId);
    const known = [...peers].map(([peerId, agreement]) => ({
      peerId,
      replica: agreement.replica,
      files: [...agreement.files].map(([path, states]) => [path, ...states.map((state = "") => state)]),
      folders: [...agreement.folders],
    }));
    await writeOwnerFile(fileOf(shareId), JSON.stringify({ replica, peers: known }));
  }

  async function read(shareId: string): Promise<ShareAgreements> {
    const { replica, peers } = asRecord(await readJsonFile(fileOf(shareId)));
    if (!isText(replica) || !Array.isArray(peers)) return { replica: randomUUID(), peers: new Map() };
    return { replica, peers: new Map(peers.map(readAgreement).filter((one) => one !== undefined)) };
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

  return {
    save,
    takenBy(shareId: string, peerId: string): Map<string, TakenFile> {
      const key = `${shareId}:${peerId}`;
      const known = taken.get(key) ?? new Map<string, TakenFile>();
      taken.set(key, known);
      return known;
    },
    replicaOf: async (shareId: string) => (await load(shareId)).replica,
    async with(shareId: string, peerId: string, replica: string): Promise<Agreement> {
      const { peers } = await load(shareId);
      const known = peers.get(peerId);
      if (known?.replica === replica) return known;
      const agreement: Agreement = { replica, files: new Map(), folders: new Set() };
      peers.set(peerId, agreement);
      return agreement;
    },
    /** The folder here gets another name, and nobody takes what differs or is missing in it for a change or a deletion. */
    async forget(shareId: string): Promise<void> {
      loaded.set(shareId, Promise.resolve({ replica: randomUUID(), peers: new Map() }));
      await save(shareId);
    },
  };
}
export type SyncAgreements = ReturnType<typeof createSyncAgreements>;
