/**
 * The folder of vault files. A write replaces a file whole or not at all; a change of a large vault streams
 * through the old file and alters only what is new.
 */
import * as nodeSyncFs from "node:fs";
import * as nodeFs from "node:fs/promises";
import { join } from "node:path";
import { getHeapStatistics } from "node:v8";
import {
  isMissing,
  makeDamagedFilePath,
  type OwnerFs,
  removeLeftovers,
  writeOwnerFile,
} from "#node/ownerFiles.ts";
import { toBase64 } from "#node/sodium.ts";
import { isVaultError, VaultError } from "../errors.ts";
import type { VaultEntry, VaultEnvelope } from "../types.ts";
import { checkEnvelope, isVaultId, type VaultHead } from "./envelope.ts";
import { ahead, edited, readPieces, replaced, type VaultEdit, writePieces } from "./pieces.ts";
import { type EntryKind, IDS_ONLY, type Kept, type Look, startScan, UnusualForm } from "./scan.ts";

export type VaultFs = OwnerFs &
  Pick<typeof nodeFs, "readFile" | "readdir"> &
  Pick<typeof nodeSyncFs, "readFileSync" | "statSync" | "openSync" | "readSync" | "closeSync">;

const { readFileSync, statSync, openSync, readSync, closeSync } = nodeSyncFs;
export const realFs: VaultFs = { ...nodeFs, readFileSync, statSync, openSync, readSync, closeSync };

/** A vault without its contents. */
export interface VaultOutline extends VaultHead {
  bundleIds: string[];
  factIds: string[];
  hasIndex: boolean;
  sizeBytes: number;
}

export type VaultFiles = ReturnType<typeof createVaultFiles>;

/** In the file the index is one text, and a text can't be much longer than twice this. */
const MAX_INDEX_BYTES = 256 * 1024 * 1024;

/** What a process may hold of a vault twice, as when it is sealed under another key. */
const maxWholeBytes = getHeapStatistics().heap_size_limit * 0.45;

export function createVaultFiles({
  dir,
  fs,
  maxIndexBytes = MAX_INDEX_BYTES,
  untilReady = async () => undefined,
}: {
  dir: string;
  fs: VaultFs;
  maxIndexBytes?: number | undefined;
  /** What has to be done with the files before anybody reads them. */
  untilReady?: () => Promise<unknown>;
}) {
  /** Base64 adds a third, and sealing a little more. */
  const maxIndexLength = maxIndexBytes * 1.5 + 128;
  const withIndex = (maxLength = maxIndexLength): Kept => ({
    entries: true,
    indexLength: Math.min(maxLength, maxIndexLength),
  });
  const folder = join(dir, "vaults");
  let cleaned = false;

  function path(vaultId: unknown): string {
    if (!isVaultId(vaultId)) throw new VaultError("INVALID_VAULT_ID");
    return join(folder, `${vaultId}.json`);
  }

  /** Only "no such file" means that there is no vault: any other failure passes, and must not look like one. */
  const notFound = (failure: unknown) =>
    isMissing(failure) ? new VaultError("VAULT_NOT_FOUND", { cause: failure }) : failure;

  function ofItself<T extends VaultHead>(head: T, vaultId: string): T {
    if (head.vaultId !== vaultId) throw new VaultError("VAULT_CORRUPT");
    return head;
  }

  function parsed(content: Buffer): VaultEnvelope {
    let value: unknown;
    try {
      value = JSON.parse(content.toString("utf8"));
    } catch (cause) {
      throw new VaultError("VAULT_CORRUPT", { cause });
    }
    return checkEnvelope(value);
  }

  async function pieces(file: string): Promise<AsyncGenerator<Buffer, void>> {
    await untilReady();
    try {
      return ahead(readPieces(await fs.open(file, "r")));
    } catch (failure) {
      throw notFound(failure);
    }
  }

  async function scanFile(file: string, kept: Kept) {
    // As many texts at once would end the process, and with it the window.
    const checkSize = (size: number) => {
      if (kept.entries && size > maxWholeBytes) throw new VaultError("VAULT_TOO_LARGE");
    };
    if (!kept.vaultOnly) checkSize(fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0);
    const scan = startScan(kept);
    let sizeBytes = 0;
    try {
      for await (const piece of await pieces(file)) {
        scan.feed(piece);
        sizeBytes += piece.length;
        checkSize(sizeBytes);
        if (scan.isDone) break;
      }
      return { envelope: scan.finish(), sizeBytes, hasIndex: scan.hasIndex };
    } catch (failure) {
      if (!(failure instanceof UnusualForm)) throw failure;
      const content = await fs.readFile(file).catch((cause) => Promise.reject(notFound(cause)));
      const envelope = parsed(content);
      return { envelope, sizeBytes: content.length, hasIndex: envelope.indexBlob !== null };
    }
  }

  async function scanned(vaultId: string, kept: Kept) {
    const found = await scanFile(path(vaultId), kept);
    ofItself(found.envelope, vaultId);
    return found;
  }

  /** An index that is too large, for the store or for the caller, is left out: it can be built again. */
  const read = async (vaultId: string, indexLength?: number): Promise<VaultEnvelope> =>
    (await scanned(vaultId, withIndex(indexLength))).envelope;

  const write = (envelope: VaultEnvelope): Promise<void> =>
    writeOwnerFile(path(envelope.vaultId), writePieces(envelope), fs);

  /** An exported vault, without its index. */
  const readFrom = async (file: string): Promise<VaultEnvelope> =>
    (await scanFile(file, { ...withIndex(0), vaultOnly: true })).envelope;

  async function readHead(file: string): Promise<VaultHead | undefined> {
    const scan = startScan(IDS_ONLY);
    try {
      for await (const piece of await pieces(file)) {
        scan.feed(piece);
        if (scan.head !== undefined) return scan.head;
      }
    } catch (failure) {
      if (!(failure instanceof UnusualForm)) throw failure;
    }
    return undefined;
  }

  function readHeadSync(vaultId: string): VaultHead | undefined {
    const file = fs.openSync(path(vaultId), "r");
    try {
      const piece = Buffer.alloc(1 << 20);
      const scan = startScan(IDS_ONLY);
      scan.feed(piece.subarray(0, fs.readSync(file, piece)));
      return scan.head && ofItself(scan.head, vaultId);
    } finally {
      fs.closeSync(file);
    }
  }

  return {
    path,
    maxIndexBytes,
    maxWholeBytes,
    read,
    readEntries: async (vaultId: string): Promise<VaultEnvelope> => ({
      ...(await read(vaultId, 0)),
      indexBlob: null,
    }),
    write,
    readFrom,
    readHeadFrom: async (file: string): Promise<VaultHead> => (await readHead(file)) ?? readFrom(file),
    /** The same text as the vault's own file, at a place that the user chose. */
    export: (envelope: VaultEnvelope, destination: string, history?: AsyncIterable<string>): Promise<void> =>
      writeOwnerFile(destination, writePieces(envelope, history), fs),

    async ids(): Promise<string[]> {
      const names = await fs.readdir(folder).catch((failure) => {
        if (isMissing(failure)) return [];
        throw failure;
      });
      if (!cleaned) await removeLeftovers(folder, names, fs);
      cleaned = true;
      return names
        .filter((name) => name.endsWith(".json"))
        .map((name) => name.slice(0, -5))
        .filter(isVaultId);
    },

    /** Changes with every write of the file. */
    async stamp(vaultId: string): Promise<string> {
      await untilReady();
      const file = await fs.open(path(vaultId), "r").catch((cause) => Promise.reject(notFound(cause)));
      const { ino, size, ctimeNs } = await file.stat({ bigint: true }).finally(() => file.close());
      return `${ino}:${size}:${ctimeNs}`;
    },

    async head(vaultId: string): Promise<VaultHead> {
      const head = await readHead(path(vaultId));
      return head ? ofItself(head, vaultId) : read(vaultId);
    },

    async outline(vaultId: string): Promise<VaultOutline> {
      const { envelope, sizeBytes, hasIndex } = await scanned(vaultId, IDS_ONLY);
      const { bundles, factDeltas, indexBlob, ...head } = envelope;
      return {
        ...head,
        bundleIds: bundles.map(({ id }) => id),
        factIds: factDeltas.map(({ id }) => id),
        hasIndex,
        sizeBytes,
      };
    },

    /** Shows each entry in turn and keeps none, so that the vault may be larger than the memory. */
    async lookThrough(vaultId: string, look: Look): Promise<void> {
      const seen = new Set<string>();
      const lookOnce: Look = (entry, ...place) => {
        seen.add(entry.id);
        look(entry, ...place);
      };
      const { envelope } = await scanned(vaultId, { ...IDS_ONLY, look: lookOnce });
      // A file in another form was read as a whole.
      for (const kind of ["bundles", "factDeltas"] as const)
        for (const entry of envelope[kind]) if (!seen.has(entry.id)) look(entry, envelope, kind);
    },

    /** Changes entries one by one, so that the vault may be larger than the memory. */
    async replaceEntries(
      vaultId: string,
      change: (entry: VaultEntry, kind: EntryKind) => VaultEntry,
    ): Promise<void> {
      try {
        const source = await pieces(path(vaultId));
        await writeOwnerFile(path(vaultId), replaced(source, maxIndexLength, change), fs);
      } catch (failure) {
        if (!(failure instanceof UnusualForm)) throw failure;
        const whole = await read(vaultId);
        const changed = (kind: EntryKind) => whole[kind].map((entry) => change(entry, kind));
        await write({ ...whole, bundles: changed("bundles"), factDeltas: changed("factDeltas") });
      }
    },

    /** The whole vault at once, for callers that can't wait; its head alone when the entries are over `maxBytes`. */
    readSync(vaultId: string, maxBytes: number): VaultEnvelope {
      const indexLength = maxBytes;
      let content: Buffer;
      try {
        if (fs.statSync(path(vaultId)).size - maxIndexLength > maxBytes) {
          const head = readHeadSync(vaultId);
          if (head) return { ...head, bundles: [], factDeltas: [], indexBlob: null };
        }
        content = fs.readFileSync(path(vaultId));
      } catch (failure) {
        throw notFound(failure);
      }
      const scan = startScan(withIndex(indexLength));
      try {
        scan.feed(content);
        return ofItself(scan.finish(), vaultId);
      } catch (failure) {
        if (!(failure instanceof UnusualForm)) throw failure;
        return ofItself(parsed(content), vaultId);
      }
    },

    /** Asks `decide` for the change, given the vault's head; without one nothing is written. */
    async edit(vaultId: string, decide: (head: VaultHead) => Promise<VaultEdit | undefined>): Promise<void> {
      const scan = startScan(IDS_ONLY);
      const rest = await pieces(path(vaultId));
      let edit: VaultEdit | undefined;
      let decided = false;
      try {
        const start = await rest.next();
        if (!start.done) scan.feed(start.value);
        // A head longer than the first piece is as rare as a file in another form, and is treated alike.
        if (start.done || scan.head === undefined) throw new UnusualForm();
        edit = await decide(ofItself(scan.head, vaultId));
        decided = true;
        if (edit !== undefined) {
          await writeOwnerFile(path(vaultId), ahead(edited(start.value, rest, scan, edit)), fs);
        }
        return;
      } catch (failure) {
        if (!(failure instanceof UnusualForm)) throw failure;
      } finally {
        await rest.return();
      }
      const whole = await read(vaultId);
      if (!decided) edit = await decide(whole);
      if (edit === undefined) return;
      const { indexBlob = whole.indexBlob } = edit;
      await write({
        ...whole,
        ...edit.control,
        bundles: [...whole.bundles, ...(edit.bundles ?? [])],
        factDeltas: [...whole.factDeltas, ...(edit.factDeltas ?? [])],
        indexBlob: Buffer.isBuffer(indexBlob) ? toBase64(indexBlob) : indexBlob,
      });
    },

    /** A file already gone is no failure. */
    remove: (vaultId: string): Promise<void> => fs.rm(path(vaultId), { force: true }),

    /** Keeps what can't be read at present, so that a new file does not destroy it. */
    async setAside(vaultId: string): Promise<void> {
      await fs.rename(path(vaultId), makeDamagedFilePath(path(vaultId))).catch((failure) => {
        if (!isVaultError(notFound(failure), "VAULT_NOT_FOUND")) throw failure;
      });
    },
  };
}
