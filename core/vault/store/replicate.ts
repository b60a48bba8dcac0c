/**
 * Keeping a vault equal on the devices that hold its key. Digests and deltas carry ids, counters, wrapped keys
 * and ciphertext only, so whoever moves them learns nothing of the contents.
 */
import { sha256Hex } from "#node/sha256Hex.ts";
import { isDamage, isVaultError, VaultError } from "../errors.ts";
import type { VaultDigest, VaultEntry, VaultEnvelope, VaultStore } from "../types.ts";
import { openable, openableIndex, type SoundOutline } from "./damage.ts";
import { canonical, checkEnvelope, isVaultId, withoutEmptied } from "./envelope.ts";
import { createMerge } from "./merge.ts";
import type { StoreParts } from "./parts.ts";

type ReplicationOperations = Pick<
  VaultStore,
  | "holderKeys"
  | "formerHolders"
  | "digest"
  | "makeDelta"
  | "applyDelta"
  | "serialize"
  | "importEnvelope"
  | "endRemoval"
  | "markSynced"
  | "recordPeerSeen"
  | "peerLastSeen"
>;

/** The others change the key with each device that they remove: never so often while one of them is out of the vault. */
const EPOCHS_APART = 1_000;

/**
 * An id list that is missing or is no array counts as empty, so entries are then offered again and
 * `makeDelta` does not fail.
 */
const idSet = (ids: unknown): ReadonlySet<unknown> => new Set(Array.isArray(ids) ? ids : []);

/** Bytes that an entry takes in the JSON text, its comma included. */
const entrySize = (entry: VaultEntry) =>
  JSON.stringify({ ...entry, ciphertext: "" }).length + entry.ciphertext.length + 1;
/** What another device may have of the vault: a removal counts for the device that made it. */
const toGive = (vault: VaultEnvelope): VaultEnvelope => {
  const whole = canonical(vault);
  return { ...whole, bundles: withoutEmptied(whole.bundles) };
};
const sizeOf = (entries: readonly VaultEntry[]) => entries.reduce((sum, entry) => sum + entrySize(entry), 0);

/**
 * Measured to learn how much room is left for contents; `serialize` also answers with it when they
 * do not fit.
 */
const bare = (vault: VaultEnvelope): VaultEnvelope => ({
  ...vault,
  bundles: [],
  factDeltas: [],
  indexBlob: null,
});
/** Bytes of the vault's contents in the JSON text, never too few. */
const contentSize = ({ bundles, factDeltas, indexBlob }: VaultEnvelope) =>
  sizeOf(bundles) + sizeOf(factDeltas) + (indexBlob?.length ?? 0);

/**
 * Devices are brought together in three steps: one gives its `digest`, another compares that with
 * its own vault in `makeDelta`, and the first takes the result in `applyDelta`.
 */
export function createReplicationOperations(parts: StoreParts): ReplicationOperations {
  const { access, files, damage, syncState, clock } = parts;
  const { merge, join } = createMerge(parts);

  const digestOf = (outline: SoundOutline): VaultDigest => ({
    vaultId: outline.vaultId,
    epoch: outline.epoch,
    metaRev: outline.metaRev,
    bundleIds: outline.bundleIds,
    factIds: outline.factIds,
    hasIndex: outline.hasIndex,
    metaHash: sha256Hex(outline.meta),
    ...(outline.emptiedIds.length > 0 && { emptiedIds: outline.emptiedIds }),
  });

  /** Writes a vault that is new to this device, if this device may read it. */
  const adopt = (envelope: VaultEnvelope): Promise<void> =>
    access.using(envelope, "read", async ({ contentKey }) =>
      files.write({
        ...envelope,
        bundles: await openable(envelope.bundles, contentKey),
        factDeltas: await openable(envelope.factDeltas, contentKey),
        indexBlob: openableIndex(envelope.indexBlob, contentKey),
      }),
    );

  return {
    holderKeys: async (vaultId) =>
      access.using(
        await files.head(vaultId),
        "read",
        ({ meta }) => new Map(meta.holders.map(({ id, publicKey }) => [id, publicKey])),
      ),

    formerHolders: async (vaultId) =>
      access.using(
        await files.head(vaultId),
        "read",
        ({ meta }) => new Set(meta.removedHolders?.map(({ id }) => id)),
      ),

    digest: async (vaultId) => digestOf(await damage.readSoundOutline(vaultId)),

    // Null means that there is nothing to give. Gathering stops once `enoughBytes` is reached,
    // while `maxBytes` bounds what the contents may add to the head.
    async makeDelta(vaultId, remote, { maxBytes = Number.POSITIVE_INFINITY, enoughBytes = maxBytes } = {}) {
      const outline = await damage.readSoundOutline(vaultId);
      if (remote.epoch > outline.epoch) return null;
      // With epoch 5 here and 4 there the delta is full. `applyDelta` writes a vault that it does
      // not find locally only from such a delta.
      const full = remote.epoch < outline.epoch;
      const known = { bundles: idSet(remote.bundleIds), factDeltas: idSet(remote.factIds) };
      // The hash finds metadata that differs although epoch and `metaRev` agree. A digest without
      // a hash is judged by those two alone.
      const controlDiffers =
        full ||
        remote.metaRev !== outline.metaRev ||
        (remote.metaHash !== undefined && remote.metaHash !== sha256Hex(outline.meta));
      const lacksIndex = outline.hasIndex && (full || !remote.hasIndex);
      const emptied = new Set(outline.emptiedIds);
      // `toGive` drops emptied bundles, so one that the other device lacks is no reason to read
      // the whole vault.
      const lacksEntries =
        outline.bundleIds.some((id) => !known.bundles.has(id) && !emptied.has(id)) ||
        outline.factIds.some((id) => !known.factDeltas.has(id));
      if (!controlDiffers && !lacksIndex && !lacksEntries) return null;

      const vault = toGive(await files.read(vaultId, maxBytes));
      const damaged = await damage.findDamagedIds(vaultId);
      const missing = {
        bundles: vault.bundles.filter(({ id }) => !known.bundles.has(id) && !damaged.has(id)),
        factDeltas: vault.factDeltas.filter(({ id }) => !known.factDeltas.has(id) && !damaged.has(id)),
      };
      // With `maxBytes` 10000 and a head of 1500 characters, 8500 remain. A head longer than the
      // limit makes this negative, and then no contents are taken, though changed metadata still
      // goes out.
      const room = maxBytes - JSON.stringify({ ...bare(vault), full }).length;
      if (full && contentSize(vault) <= Math.min(room, enoughBytes)) return { ...vault, full };

      let taken = 0;
      // A refused entry leaves `taken` as it was, so a smaller one after it may still fit. With
      // room for 1000 and 600 being enough, sizes 500, 700, 300 and 50 give 500 and 300: 700 would
      // pass the room, and at 800 there is enough.
      const takes = (size: number) => {
        if (taken >= enoughBytes || taken + size > room) return false;
        taken += size;
        return true;
      };
      // These three steps draw on the same `taken`, so their order is the precedence: bundles,
      // then facts, then the index.
      const bundles = missing.bundles.filter((entry) => takes(entrySize(entry)));
      const factDeltas = missing.factDeltas.filter((entry) => takes(entrySize(entry)));
      const indexBlob = lacksIndex && takes(vault.indexBlob?.length ?? 0) ? vault.indexBlob : null;
      // When only contents are lacking and none of them fits, a head alone would bring the other
      // device nothing new.
      const isWorthwhile = controlDiffers || bundles.length + factDeltas.length > 0 || indexBlob !== null;
      return isWorthwhile ? { ...vault, bundles, factDeltas, indexBlob, full } : null;
    },

    async applyDelta(delta, { from } = {}) {
      if (!isVaultId(delta?.vaultId)) throw new VaultError("INVALID_VAULT_ID");
      const { vaultId } = delta;
      // Only a literal `true` counts as full, since this flag decides whether a vault unknown here
      // may be written.
      const checked = { ...checkEnvelope(delta), full: delta.full === true };
      // Merging and the adoption that follows a missing vault stay in one turn, so that the answer
      // "not found" still holds when the file is written.
      return access.inTurn(vaultId, async () => {
        try {
          const result = await merge(checked, from);
          if (result.changed) access.emit(result.adopted ? "vault-imported" : "vault-synced", vaultId);
          else if (result.reason === "removed-from-vault") syncState.record("removals", vaultId);
          return result;
        } catch (failure) {
          if (!isVaultError(failure, "VAULT_NOT_FOUND")) throw failure;
        }
        // A delta that is not full was made for a device at the same epoch and leaves out what
        // that device had, so it cannot begin a vault.
        if (!checked.full) return { changed: false, reason: "unknown-vault" };
        await adopt(checked);
        access.emit("vault-imported", vaultId);
        return { changed: true, adopted: true };
      });
    },

    // Gives all contents or none. With room for 3800 characters, contents of 3800 go along, and
    // with 3801 the head goes alone, with empty lists and a null index.
    serialize(vaultId, { maxBytes = Number.POSITIVE_INFINITY } = {}) {
      const vault = toGive(files.readSync(vaultId, maxBytes));
      const room = maxBytes - JSON.stringify(bare(vault)).length;
      return contentSize(vault) <= room ? vault : bare(vault);
    },

    async importEnvelope(envelope, { from } = {}) {
      const given = checkEnvelope(envelope);
      const { vaultId } = given;
      await access.inTurn(vaultId, async () => {
        // Opens the given envelope before anything local is touched: one that this device cannot
        // read must fail here, and not after the local file has been set aside.
        await access.using(given, "read", () => undefined);
        try {
          await join(given, from);
        } catch (failure) {
          // A damaged local vault makes way for the given one, and a missing one needs no such
          // step. Other failures leave the local file in place.
          if (isDamage(failure)) await files.setAside(vaultId);
          else if (!isVaultError(failure, "VAULT_NOT_FOUND")) throw failure;
          await adopt(given);
        }
        syncState.record("vaults", vaultId);
        access.emit("vault-imported", vaultId);
      });
      return { vaultId };
    },

    async endRemoval(vaultId) {
      await access.inTurn(vaultId, async () => {
        const local = await files.read(vaultId);
        // Key and entries stay as they are and only the epoch leaps, for example from 7 to 1007.
        // `rotate` adds one for each new key, so a copy that others rotated to 8 is behind this
        // one, and `makeDelta` answers its digest with a full delta.
        await files.write({ ...local, epoch: local.epoch + EPOCHS_APART });
      });
      syncState.record("vaults", vaultId);
    },

    async markSynced(vaultId, at = clock()) {
      if (!isVaultId(vaultId)) throw new VaultError("INVALID_VAULT_ID");
      syncState.record("vaults", vaultId, at);
      return {};
    },

    recordPeerSeen: async (deviceId, at = clock()) => syncState.record("peers", deviceId, at),
    peerLastSeen: (deviceId) => syncState.last("peers", deviceId),
  };
}
