/** Creating and listing vaults, what goes into them and what comes out. */
import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import { writeJsonObject } from "#common/writeJson.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { deriveKey, sealStreamYielding, wipe } from "#node/sodium.ts";
import { mapYielding } from "#node/yielder.ts";
import { DEFAULT_CHUNK_SIZE, generateContentKey } from "../crypto.ts";
import { isDamage, isVaultError, VaultError } from "../errors.ts";
import { resolveFacts, validateBundle } from "../format.ts";
import type { TeskConversation } from "../tesk.ts";
import type { FactDelta, ReadOptions, VaultEntry, VaultHolder, VaultStore, VaultSummary } from "../types.ts";
import { type Opened, openJson, seal, sealJson, unseal, wrapFor } from "./access.ts";
import { VAULT_FORMAT_VERSION, VAULT_KINDS, VAULT_LAYOUT_VERSION } from "./envelope.ts";
import { createOpenedBundles } from "./openedBundles.ts";
import type { StoreParts } from "./parts.ts";

/**
 * Names that compare as equal give 0 here, so the sort in survey goes on to its next criterion.
 */
const byName = new Intl.Collator();

/**
 * Seals lazily: a piece is encrypted when the consumer asks for it and becomes a ciphertext of its
 * own. The key must therefore stay unwiped until the consumer has finished.
 */
async function* sealEach(pieces: AsyncIterable<Uint8Array>, key: Uint8Array): AsyncGenerator<string, void> {
  for await (const piece of pieces) yield seal(piece, key);
}

type ContentOperations = Pick<
  VaultStore,
  | "getVault"
  | "createVault"
  | "ensurePersonalVault"
  | "listVaults"
  | "surveyVaults"
  | "addBundle"
  | "removeBundles"
  | "addFactDelta"
  | "readBundles"
  | "readFacts"
  | "setIndex"
  | "getIndex"
  | "deriveSubKey"
  | "exportVault"
>;

/**
 * The operations on an existing vault share one path: read as much of the file as the task needs,
 * let access unlock it and check the action, then work inside the callback. The content key is
 * wiped when the callback settles, so whatever uses the key has to be awaited or returned there.
 */
export function createContentOperations({
  access,
  files,
  device,
  damage,
  syncState,
  clock,
  fs,
}: StoreParts): ContentOperations {
  // One queue with a single key makes calls of ensurePersonalVault run one after another. Two at
  // once could both find no personal vault and create two.
  const personal = createKeyedQueue();
  const openedBundles = createOpenedBundles({ access, files, damage, device });

  /** Null for an entry that is passed over. */
  function openEntry<T>(
    vaultId: string,
    { ciphertext }: VaultEntry,
    key: Uint8Array,
    options: ReadOptions,
  ): T | null {
    try {
      // The cast is unchecked. An emptied entry decrypts to JSON null, so it comes back as the
      // same null that stands for a skipped one.
      return openJson(ciphertext, key) as T;
    } catch (failure) {
      // Drops the remembered findings even when the entry is skipped, so that the next damage
      // check decrypts the vault again instead of trusting an unchanged file stamp.
      damage.forget(vaultId);
      if (options.skipDamaged) return null;
      throw failure;
    }
  }

  /** A removed conversation leaves an empty place: without it, another copy of the vault would bring it back. */
  const openEntries = async <T>(
    vaultId: string,
    entries: readonly VaultEntry[],
    key: Uint8Array,
    options: ReadOptions = {},
  ) =>
    (await mapYielding(entries, (entry) => openEntry<T>(vaultId, entry, key, options))).filter(
      (value) => value !== null,
    );

  // Combines the outline, which is read without the content key, with the sealed meta. It rejects
  // when this device can't open the vault or its member may not read, and survey sorts those
  // failures.
  async function summarise(
    vaultId: string,
    ownKeys = device.keys,
  ): Promise<{ summary: VaultSummary; createdAt: number; isReplaced: boolean }> {
    const outline = await files.outline(vaultId);
    const look = ({ meta: { name, kind, holders, replacedBy } }: Opened) => {
      const lastSyncAt = syncState.last("vaults", vaultId);
      const removedAt = syncState.last("removals", vaultId);
      // A removal counts as long as no later sync followed it; equal times still count as removed.
      // A vault that never synced compares against the empty string, which sorts before any other
      // text.
      return {
        createdAt: outline.createdAt,
        isReplaced: replacedBy !== undefined,
        summary: {
          vaultId,
          name,
          kind,
          deviceCount: holders.length,
          keyHolders: holders.map(({ id, label, addedAt }) => ({ deviceId: id, label, addedAt })),
          sizeBytes: outline.sizeBytes,
          maxSizeBytes: files.maxWholeBytes,
          bundleCount: outline.bundleIds.length,
          ...(lastSyncAt !== undefined && { lastSyncAt }),
          ...(removedAt !== undefined && removedAt >= (lastSyncAt ?? "") && { removed: true as const }),
        },
      };
    };
    return access.using(outline, "read", look, ownKeys);
  }

  /** Left of a vault that was replaced, on a device whose keys were lost since. No other device could bring it back. */
  async function isEmptyRemnant(vaultId: string, failure: unknown): Promise<boolean> {
    if (!isVaultError(failure, "NOT_A_KEY_HOLDER")) return false;
    const { bundleIds, factIds } = await files.outline(vaultId);
    // With no bundles and no facts the sum is 0 and the vault is passed over in silence. A single
    // fact makes it 1, and the failure goes through the remaining checks in survey.
    return bundleIds.length + factIds.length === 0;
  }

  /** Every vault that opens, in the order in which they are shown, and the ids of the damaged ones. */
  async function survey(): Promise<{ vaults: VaultSummary[]; damagedIds: string[] }> {
    const found: { summary: VaultSummary; createdAt: number }[] = [];
    const damagedIds: string[] = [];
    const failures: unknown[] = [];
    // One look into the credential store serves the whole list.
    let keys: ReturnType<typeof device.keys> | undefined;
    // Keeps the promise, not its result, so a failed look at the keys is also shared: each vault
    // then fails with the same error and the store is not asked again.
    const ownKeys = () => {
      keys ??= device.keys();
      return keys;
    };
    // Vaults are opened one at a time. A replaced one is left out without being reported.
    for (const vaultId of await files.ids()) {
      await summarise(vaultId, ownKeys).then(
        (vault) => vault.isReplaced || found.push(vault),
        async (failure) => {
          if (await isEmptyRemnant(vaultId, failure)) return;
          // Damage is reported by id. A denied vault, or one that vanished after the ids were
          // listed, is ignored; other failures wait until it is known whether a personal vault was
          // found.
          if (isDamage(failure)) damagedIds.push(vaultId);
          else if (!isVaultError(failure, "ACCESS_DENIED", "VAULT_NOT_FOUND")) failures.push(failure);
        },
      );
    }
    // Stands before the throw below, so it also runs when the survey fails. Replaced, denied and
    // unreadable vaults are not among the ids passed.
    openedBundles.keepOnly(found.map(({ summary }) => summary.vaultId));
    const isPersonal = ({ kind }: VaultSummary) => Number(kind === "personal");
    // A vault that can't be read at this moment may be the personal one: that is not the same as having none.
    if (failures.length > 0 && !found.some(({ summary }) => isPersonal(summary))) throw failures[0];
    // A personal vault shared with another device goes ahead of a solitary one, and
    // ensurePersonalVault takes the first. A removed vault loses this preference.
    const isPaired = ({ kind, deviceCount, removed }: VaultSummary) =>
      Number(kind === "personal" && deviceCount > 1 && !removed);
    // Subtracting a from b puts the ones first: for a team vault a and a personal vault b, 1 - 0
    // is positive and b moves ahead. The id comes last and makes the order the same on each run,
    // even for equal names and times.
    found.sort(
      (a, b) =>
        isPersonal(b.summary) - isPersonal(a.summary) ||
        isPaired(b.summary) - isPaired(a.summary) ||
        byName.compare(a.summary.name, b.summary.name) ||
        a.createdAt - b.createdAt ||
        (a.summary.vaultId < b.summary.vaultId ? -1 : 1),
    );
    return { vaults: found.map(({ summary }) => summary), damagedIds };
  }

  const createVault: VaultStore["createVault"] = async ({ name, kind = "team", historyMode }) => {
    if (typeof name !== "string" || name === "") throw new VaultError("INVALID_NAME");
    if (!VAULT_KINDS.includes(kind)) throw new VaultError("INVALID_KIND");
    const { deviceId, label, publicKey, kemPublicKey } = await device.record();
    const now = clock();
    // The first device is its own member. Its id is also the key of the policy written below,
    // which is how actingMember finds that policy.
    const first: VaultHolder = {
      id: deviceId,
      memberId: deviceId,
      label,
      publicKey,
      kemPublicKey,
      addedAt: now,
    };
    const vaultId = randomUUID();
    const contentKey = generateContentKey();
    try {
      // Needs no turn in the queue, because nobody else knows the new id yet.
      await files.write({
        layoutVersion: VAULT_LAYOUT_VERSION,
        version: VAULT_FORMAT_VERSION,
        vaultId,
        createdAt: now,
        epoch: 1,
        metaRev: 0,
        wrappedKeys: wrapFor(contentKey, [first]),
        meta: sealJson(
          {
            name,
            kind,
            holders: [first],
            policies: { [deviceId]: { memberId: deviceId, role: "share" } },
            ...(historyMode !== undefined && { historyMode }),
          },
          contentKey,
        ),
        bundles: [],
        factDeltas: [],
        indexBlob: null,
      });
    } finally {
      // Also runs when the write fails. By then the key is needed no more: the file holds it only
      // in wrapped form.
      wipe(contentKey);
    }
    access.emit("vault-created", vaultId);
    return { vaultId };
  };

  return {
    getVault: async (vaultId) => (await summarise(vaultId)).summary,
    createVault,
    listVaults: async () => (await survey()).vaults,

    async surveyVaults() {
      const { vaults, damagedIds } = await survey();
      // Listing a vault opens only its meta, so damaged entries show up only here. Such a vault
      // stays in the list and its file is reported as well; no file is named twice, since the ids
      // from survey belong to vaults that did not open.
      for (const { vaultId } of vaults) {
        // A vault may be moved away meanwhile.
        const entries = await damage.findDamagedIds(vaultId).catch(() => undefined);
        if (entries?.size) damagedIds.push(vaultId);
      }
      return { vaults, damagedFiles: damagedIds.map(files.path) };
    },

    ensurePersonalVault: () =>
      personal.run("personal", async () => {
        // Awaited before the survey, so that the vaults are opened with the device keys as they
        // stand afterwards.
        await device.renewIfSeedIsGone();
        // Personal vaults sort first, so looking at one entry is enough. Where an unreadable vault
        // might be the personal one, survey throws and no second one is created.
        const [first] = (await survey()).vaults;
        if (first?.kind === "personal") return { vaultId: first.vaultId, created: false };
        return { ...(await createVault({ name: "Personal", kind: "personal" })), created: true };
      }),

    async addBundle(vaultId, bundle) {
      validateBundle(bundle);
      const id = randomUUID();
      // The id stays outside the ciphertext, so outlines can list the entry without the key. The
      // event below is sent only once the edit has succeeded.
      await access.edit(vaultId, "contribute", ({ contentKey }) => ({
        bundles: [{ id, ciphertext: sealJson(bundle, contentKey) }],
      }));
      access.emit("bundle-added", vaultId);
      return { bundleEntryId: id };
    },

    async removeBundles(vaultId, isGone) {
      // Head and entries are read within the same turn, so no other queued change to this vault
      // can come between them.
      await access.inTurn(vaultId, async () =>
        access.using(await files.head(vaultId), "contribute", ({ contentKey }) =>
          files.replaceEntries(vaultId, (entry, kind) => {
            if (kind !== "bundles") return entry;
            // A damaged entry gives null and is kept as it is, so it doesn't stop the removal of
            // others. An already emptied one gives null too and is not sealed again.
            const bundle = openEntry<TeskConversation>(vaultId, entry, contentKey, { skipDamaged: true });
            // Keeps the id and replaces the content with a sealed null, which openEntries later
            // filters out.
            return bundle && isGone(bundle) ? { ...entry, ciphertext: sealJson(null, contentKey) } : entry;
          }),
        ),
      );
      access.emit("bundle-removed", vaultId);
      return {};
    },

    async addFactDelta(vaultId, delta) {
      await access.edit(vaultId, "contribute", ({ contentKey }) => ({
        factDeltas: [{ id: randomUUID(), ciphertext: sealJson(delta, contentKey) }],
      }));
      return {};
    },

    readBundles: openedBundles.read,

    // The file holds changes, not finished facts: they are opened while the key is there and then
    // resolved together. With skipDamaged the result rests on the deltas that still open.
    readFacts: async (vaultId, options) =>
      access.using(await files.readEntries(vaultId), "read", async ({ contentKey }, { factDeltas }) =>
        resolveFacts(await openEntries<FactDelta>(vaultId, factDeltas, contentKey, options)),
      ),

    async setIndex(vaultId, bytes) {
      // The limit applies to the plain bytes, and a length equal to it still fits.
      const fits = bytes.length <= files.maxIndexBytes;
      await access.edit(vaultId, "contribute", async ({ contentKey }) => ({
        indexBlob: fits ? await sealStreamYielding(bytes, contentKey, DEFAULT_CHUNK_SIZE) : null,
      }));
      // Thrown after the edit, so an index that is too large has already cleared the old one. With
      // a limit of 100, 101 bytes store null and then fail, and getIndex returns null from then
      // on.
      if (!fits) throw new VaultError("INDEX_TOO_LARGE");
      return {};
    },

    getIndex: async (vaultId) =>
      access.using(await files.read(vaultId), "read", ({ contentKey }, { indexBlob }) =>
        indexBlob === null ? null : unseal(indexBlob, contentKey),
      ),

    deriveSubKey: async (vaultId, context) =>
      access.using(await files.head(vaultId), "read", ({ contentKey }) => {
        // Counts bytes, not characters: "abcdéfg" has 7 characters but 8 bytes and passes. The
        // check runs after authorisation, so a member without read access is told of that first.
        if (typeof context !== "string" || Buffer.byteLength(context, "utf8") !== 8) {
          throw new VaultError("INVALID_CONTEXT");
        }
        // The same content key and context give the same sub key again; a vault with a new content
        // key gives another.
        return deriveKey(contentKey, 1, context);
      }),

    async exportVault(vaultId, format, destination, { recovery, history } = {}) {
      if (format !== "encrypted" && format !== "plaintext") throw new VaultError("INVALID_FORMAT");
      if (typeof destination !== "string" || destination === "") throw new VaultError("INVALID_DESTINATION");
      // The encrypted copy needs the whole file with its index, the readable one only the entries.
      const vault = await (format === "encrypted" ? files.read(vaultId) : files.readEntries(vaultId));
      await access.using(vault, "read", async ({ contentKey, meta }, envelope) => {
        // Created only after the vault has opened and reading is allowed, so a refused export
        // leaves no folder behind.
        await fs.mkdir(dirname(destination), { recursive: true });
        if (format === "encrypted") {
          // The recovery holder gets a wrapped key in the exported copy alone; the vault's own
          // file and its list of holders stay unchanged.
          const wrappedKeys = [...envelope.wrappedKeys, ...wrapFor(contentKey, recovery ? [recovery] : [])];
          const sealed = history && sealEach(history, contentKey);
          // The returned promise is awaited before the key is wiped, which matters because the
          // history is still being sealed while the export is written.
          return files.export({ ...envelope, wrappedKeys }, destination, sealed);
        }
        // No skipDamaged here: one entry that doesn't open fails the export before anything is
        // written to the destination.
        const readable = {
          vaultId,
          name: meta.name,
          kind: meta.kind,
          exportedAt: new Date(clock()).toISOString(),
          bundles: await openEntries<TeskConversation>(vaultId, envelope.bundles, contentKey),
          facts: resolveFacts(await openEntries<FactDelta>(vaultId, envelope.factDeltas, contentKey)),
        };
        await writeOwnerFile(destination, writeJsonObject(Object.entries(readable)), fs);
      });
      return { exportPath: destination };
    },
  };
}
