/**
 * The process's one index. Its key comes from the personal vault, which also carries a copy of the file to the
 * user's other devices. Until there is such a vault the index is locked: reads find nothing, writes fail.
 */
import { readdir, readFile, rename } from "node:fs/promises";
import { dirname } from "node:path";
import { CodedError, isCodedError, messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { isMissing, removeLeftovers } from "#node/ownerFiles.ts";
import { createKeyedQueue, sharePending } from "#node/queue.ts";
import { wipe } from "#node/sodium.ts";
import { RETRIEVAL_KEY_CONTEXT } from "../shared/labels.ts";
import type { VaultStore } from "../vault/types.ts";
import { UnreadableIndexError } from "./indexFile.ts";
import { createSqliteVecEngine } from "./sqliteVecEngine.ts";
import { CONVERSATION_SOURCE_PREFIX, type VectorEngine, type VectorStore } from "./types.ts";
import { createVectorStore, type PersistentVectorStore } from "./vectorStore.ts";

export interface VaultBackedStoreOptions {
  readonly vaultStore: Pick<VaultStore, "listVaults" | "deriveSubKey" | "getIndex" | "setIndex">;
  readonly storePath: string;
  /** The files and folders that were added on this device. With it, the index keeps no others. */
  readonly listAddedPaths?: () => Promise<string[]>;
  /** The key of an index that an earlier build wrote. */
  readonly legacyKey?: () => Promise<Uint8Array | undefined>;
  readonly retireLegacyKey?: () => Promise<void>;
  readonly createEngine?: () => VectorEngine;
  readonly warn?: (message: string) => void;
  /** Neither the file nor the vault's copy opened: everything has to be indexed again. */
  readonly onLost?: () => void;
}

export interface VaultBackedStore extends VectorStore {
  /** After a change of the vaults: the index follows the personal vault's present key. */
  followKey(): Promise<void>;
}

/** The personal vault, and the index's key under its present content key. */
interface Home {
  readonly vaultId: string;
  readonly key: Uint8Array;
}

const locked = () =>
  new CodedError(
    "INDEX_LOCKED",
    "The on-device index opens once an identity exists, because its key comes from your personal vault.",
  );

async function fileAt(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (failure) {
    if (isMissing(failure)) return undefined;
    throw failure;
  }
}

export function createVaultBackedVectorStore({
  vaultStore,
  storePath,
  listAddedPaths,
  legacyKey = async () => undefined,
  retireLegacyKey = async () => undefined,
  createEngine = createSqliteVecEngine,
  warn = log.warn,
  onLost = () => undefined,
}: VaultBackedStoreOptions): VaultBackedStore {
  let home: Home | undefined;
  let opened: PersistentVectorStore | undefined;
  /** The key changed while the index was being opened with the one before. */
  let isOutdated = false;
  let unsaved: Buffer | undefined;
  let isMirroring = false;

  async function findHome(): Promise<Home | undefined> {
    const vault = (await vaultStore.listVaults()).find(({ kind }) => kind === "personal");
    if (!vault) return undefined;
    const { vaultId } = vault;
    return { vaultId, key: await vaultStore.deriveSubKey(vaultId, RETRIEVAL_KEY_CONTEXT) };
  }

  /** Only the newest copy waits: each is as large as the whole index. */
  async function mirror(file: Buffer): Promise<void> {
    unsaved = file;
    if (isMirroring) return;
    isMirroring = true;
    while (unsaved && home) {
      const next = unsaved;
      unsaved = undefined;
      try {
        await vaultStore.setIndex(home.vaultId, next);
      } catch (failure) {
        warn(`could not store the index in the vault: ${messageOf(failure)}`);
      }
    }
    isMirroring = false;
  }

  function engineOrNone(): VectorEngine | undefined {
    try {
      return createEngine();
    } catch (failure) {
      warn(`sqlite-vec is unavailable, using exact scan: ${messageOf(failure)}`);
      return undefined;
    }
  }

  /** The vault opens, so a copy in it that does not is damaged, and can be made again. */
  async function vaultCopy({ vaultId }: Home): Promise<Buffer | undefined> {
    try {
      const copy = await vaultStore.getIndex(vaultId);
      return copy ? Buffer.from(copy) : undefined;
    } catch (failure) {
      if (isCodedError(failure) && failure.code === "VAULT_CORRUPT") return undefined;
      throw failure;
    }
  }

  /** On a full disk the index still answers; the next change writes it. */
  async function isRewritten(store: PersistentVectorStore, { key }: Home): Promise<boolean> {
    try {
      await store.changeKey(key);
      return true;
    } catch (failure) {
      warn(`could not write the index: ${messageOf(failure)}`);
      return false;
    }
  }

  /** A copy from the vault holds another device's files, which the user could neither see nor remove here. */
  async function removeUnlistedPaths(store: VectorStore): Promise<boolean> {
    if (!listAddedPaths) return false;
    const listed = new Set(await listAddedPaths());
    const unlisted = (await store.listSources()).filter(
      ({ sourceId }) => !sourceId.startsWith(CONVERSATION_SOURCE_PREFIX) && !listed.has(sourceId),
    );
    for (const source of unlisted) await store.removeDocument(source, { later: true });
    return unlisted.length > 0;
  }

  /** Takes the first of the copies that opens; whatever did not lie in its place is written there again. */
  async function fill(store: PersistentVectorStore, at: Home): Promise<void> {
    const earlierKey = await legacyKey();
    const opens = async (copy: Buffer | undefined, key: Uint8Array | undefined) => {
      if (!copy || !key) return false;
      try {
        await store.load(copy, key);
        return true;
      } catch (failure) {
        if (failure instanceof UnreadableIndexError) return false;
        throw failure;
      }
    };

    const file = await fileAt(storePath);
    let isFromElsewhere = false;
    if (!(await opens(file, at.key))) {
      isFromElsewhere = await opens(file, earlierKey);
      if (!isFromElsewhere) {
        const copy = await vaultCopy(at);
        isFromElsewhere = (await opens(copy, at.key)) || (await opens(copy, earlierKey));
        if (file) await rename(storePath, `${storePath}.unreadable`);
        if (!isFromElsewhere && (file || copy)) onLost();
      }
    }
    const isShortened = await removeUnlistedPaths(store);
    if ((isFromElsewhere || isShortened) && !(await isRewritten(store, at))) return;
    if (earlierKey) await retireLegacyKey();
  }

  const open = sharePending(async () => {
    isOutdated = false;
    home = await findHome();
    if (!home) throw locked();
    const store = createVectorStore({
      storePath,
      encryptionKey: home.key,
      engine: engineOrNone(),
      onPersist: (file) => void mirror(file),
    });
    await fill(store, home);
    opened = store;
    if (isOutdated) await follow();
    const folder = dirname(storePath);
    await removeLeftovers(folder, await readdir(folder).catch(() => [])).catch(() => undefined);
    return store;
  });
  const theStore = async () => opened ?? open();

  async function read<T>(ask: (store: VectorStore) => Promise<T>, whenLocked: T): Promise<T> {
    try {
      return await ask(await theStore());
    } catch (failure) {
      if (isCodedError(failure) && failure.code === "INDEX_LOCKED") return whenLocked;
      throw failure;
    }
  }

  async function follow(): Promise<void> {
    isOutdated = true;
    if (!opened || !home) return;
    const [earlier, next] = [home, await findHome()];
    if (!next) return;
    const isSame = next.vaultId === earlier.vaultId && Buffer.compare(next.key, earlier.key) === 0;
    if (!isSame) {
      home = next;
      await opened.changeKey(next.key);
    }
    wipe(isSame ? next.key : earlier.key);
  }
  const changes = createKeyedQueue();
  let nextFollow: Promise<void> | undefined;
  /** Vaults change many times while devices sync; one look behind the present one sees it all. */
  const followKey = () => {
    nextFollow ??= changes.run("key", () => {
      nextFollow = undefined;
      return follow();
    });
    return nextFollow;
  };

  return {
    addDocument: async (document, options) => (await theStore()).addDocument(document, options),
    removeDocument: async (source, options) => (await theStore()).removeDocument(source, options),
    save: async () => opened?.save(),
    query: (text, options) => read((store) => store.query(text, options), []),
    listSources: () => read((store) => store.listSources(), []),
    stats: () => read((store) => store.stats(), { chunkCount: 0, sourceCount: 0, engine: "locked" }),
    followKey,
  };
}
