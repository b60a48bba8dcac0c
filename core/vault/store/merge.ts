/**
 * Two devices' copies of one vault become one. Entries are united, and only a damaged one is replaced; the higher key epoch wins,
 * and within an epoch the newer control part. Two devices may also have changed the key on their own and stand
 * at one epoch with different keys: the same rule picks the winner, the other side's entries are sealed again
 * under the winner's key, and its changes of the holders are made again on top of the winner's. What was removed on
 * one device stays removed there and stays on the other.
 */
import { timingSafeEqual } from "node:crypto";
import { wipe } from "#node/sodium.ts";
import { evaluateAclPolicy } from "../acl-policy.ts";
import { accessDenied } from "../errors.ts";
import type { AclAction, ApplyResult, VaultDelta, VaultEntry, VaultEnvelope } from "../types.ts";
import { actingMember, type Opened, revised } from "./access.ts";
import { openable, openableIndex } from "./damage.ts";
import { isEmptied, type VaultHead, withoutEmptied } from "./envelope.ts";
import type { StoreParts } from "./parts.ts";
import { findCarriedChanges } from "./reconcile.ts";
import { resealEntries, resealIndex, rotate, withoutHolders } from "./rotation.ts";

const unchanged = (reason: Extract<ApplyResult, { changed: false }>["reason"]): ApplyResult => ({
  changed: false,
  reason,
});

const addedAt = ({ meta, deviceId }: Opened) => meta.holders.find(({ id }) => id === deviceId)?.addedAt;

/** A device that was out of the vault gets back what it removed meanwhile, since the others still have it. */
const withoutRemovals = (vault: VaultEnvelope): VaultEnvelope => ({
  ...vault,
  bundles: withoutEmptied(vault.bundles),
});

/** Far more than devices ever lie apart. */
const LARGEST_LEAP = 1_000_000;

/** A change after a counter's last number would leave a vault that no device opens. */
function refuseLeap(remote: VaultHead, local: VaultHead): void {
  const revision = remote.epoch > local.epoch ? 0 : local.metaRev;
  if (Math.max(remote.epoch - local.epoch, remote.metaRev - revision) > LARGEST_LEAP)
    throw accessDenied("insufficient_role");
}

const idsOf = (entries: readonly VaultEntry[]) => new Set(entries.map(({ id }) => id));

/** The entries that are not known yet, each once. */
function lacking(entries: readonly VaultEntry[], known: Iterable<string> = []): VaultEntry[] {
  const seen = new Set(known);
  return entries.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** The entries with each newcomer in the place of the one with its id, or else at the end. */
const withEntries = (entries: readonly VaultEntry[], taken: readonly VaultEntry[]): VaultEntry[] => [
  ...new Map([...entries, ...taken].map((entry) => [entry.id, entry])).values(),
];

export function createMerge({ access, files, device, damage, clock }: StoreParts) {
  /** Whether the device that sent the change may make it, by what this device knows of its member. */
  function senderMay(action: AclAction, { meta }: Opened, from: string | undefined): boolean {
    if (from === undefined) return true;
    if (!meta.holders.some(({ id }) => id === from)) return false;
    return evaluateAclPolicy(actingMember(meta, from).policy, { action, at: clock() }).allowed;
  }

  /** Takes the changes of the holders that only this device knows of over into the copy that won. */
  async function carryChanges(merged: VaultEnvelope, won: Opened, local: Opened): Promise<VaultEnvelope> {
    const carried = findCarriedChanges(won, local.meta, clock());
    if (!carried) return merged;
    if (carried.removedIds.length === 0)
      return { ...merged, ...revised(merged, won, carried.meta, carried.added) };
    const { meta, holders } = withoutHolders(carried.meta, carried.removedIds);
    return rotate(merged, won, meta, holders, clock());
  }

  /** The other copy's control and key, with what only this device has sealed under that key. */
  async function moveOver(
    local: VaultEnvelope,
    remote: VaultEnvelope,
    mine: Opened,
    theirs: Opened,
    indexBlob: string | null,
  ): Promise<VaultEnvelope> {
    const here = new Map(local.bundles.map((entry) => [entry.id, entry]));
    const staysAsHere = (entry: VaultEntry) => {
      const own = here.get(entry.id);
      return own !== undefined && (isEmptied(own) || isEmptied(entry));
    };
    const bundles = await openable(
      lacking(remote.bundles).filter((entry) => !staysAsHere(entry)),
      theirs.contentKey,
    );
    const factDeltas = await openable(lacking(remote.factDeltas), theirs.contentKey);
    const kept = (entries: VaultEntry[], taken: VaultEntry[]) =>
      resealEntries(lacking(entries, idsOf(taken)), mine.contentKey, theirs.contentKey);
    const merged = {
      ...remote,
      bundles: [...bundles, ...(await kept(local.bundles, bundles))],
      factDeltas: [...factDeltas, ...(await kept(local.factDeltas, factDeltas))],
      indexBlob,
    };
    return carryChanges(merged, theirs, mine);
  }

  /** Runs in the vault's queue, and only when there is a local copy. Nothing is written unless all went well. */
  async function merge(delta: VaultDelta, from?: string): Promise<ApplyResult> {
    const { vaultId } = delta;
    const outline = await damage.readSoundOutline(vaultId);
    if (delta.epoch < outline.epoch) return unchanged("stale");
    const rekeyed = delta.epoch > outline.epoch;
    if (rekeyed && !delta.full) return unchanged("needs-full-state");
    refuseLeap(delta, outline);

    const fresh = {
      bundles: lacking(delta.bundles, outline.bundleIds),
      factDeltas: lacking(delta.factDeltas, outline.factIds),
    };
    const hasNewEntries = fresh.bundles.length + fresh.factDeltas.length > 0;
    const controlIsNewer =
      rekeyed ||
      delta.metaRev > outline.metaRev ||
      (delta.metaRev === outline.metaRev && delta.meta > outline.meta);
    const bringsIndex = !outline.hasIndex && delta.indexBlob !== null;
    if (!hasNewEntries && !controlIsNewer && !bringsIndex) return unchanged("up-to-date");

    const keys = await device.keys();
    const hasWrap = delta.wrappedKeys.some(({ recipientId }) => recipientId === keys.id);

    const mine = access.unlock(outline, keys);
    let theirs: Opened | undefined;
    try {
      const mayShare = senderMay("share", mine, from);
      const mayContribute = senderMay("contribute", mine, from);
      const takesControl = controlIsNewer && mayShare;
      if (takesControl && !hasWrap) return unchanged("removed-from-vault");
      const takesIndex = bringsIndex && mayShare;
      const takesEntries = hasNewEntries && mayContribute;
      if ((rekeyed && !mayShare) || !(takesControl || takesIndex || takesEntries)) {
        throw accessDenied("insufficient_role");
      }

      if (hasWrap) theirs = access.unlock(delta, keys);
      const theirKey = (theirs ?? mine).contentKey;
      const sameKey = timingSafeEqual(mine.contentKey, theirKey);
      const theirIndex = openableIndex(delta.indexBlob, theirKey);
      // Within an epoch, a control part under which this device may not even read is not taken.
      if (theirs !== undefined && takesControl && !rekeyed) access.authorise(theirs, "read");

      // Whoever lets this device in again can send news before the grant has come.
      const isLetInAgain = theirs !== undefined && (addedAt(theirs) ?? 0) > (addedAt(mine) ?? 0);

      if (
        theirs !== undefined &&
        takesControl &&
        (rekeyed || !sameKey || isLetInAgain || findCarriedChanges(theirs, mine.meta, clock()))
      ) {
        const stored = await files.read(vaultId);
        const local = isLetInAgain ? withoutRemovals(stored) : stored;
        const kept = rekeyed ? null : resealIndex(local.indexBlob, mine.contentKey, theirKey);
        const merged = await moveOver(local, delta, mine, theirs, kept ?? theirIndex);
        await files.write(merged);
        return {
          changed: true,
          ...(merged.epoch > outline.epoch && { rekeyed: true }),
          ...(isLetInAgain && { adopted: true }),
        };
      }

      const taken = async (entries: VaultEntry[]) => {
        const sound = takesEntries ? await openable(entries, theirKey) : [];
        return sameKey ? sound : resealEntries(sound, theirKey, mine.contentKey);
      };
      const edit = {
        bundles: await taken(fresh.bundles),
        factDeltas: await taken(fresh.factDeltas),
        ...(takesControl && {
          control: { wrappedKeys: delta.wrappedKeys, meta: delta.meta, metaRev: delta.metaRev },
        }),
        ...(takesIndex &&
          theirIndex !== null && { indexBlob: resealIndex(theirIndex, theirKey, mine.contentKey) }),
      };
      const isEmpty = edit.bundles.length + edit.factDeltas.length === 0 && !edit.control && !edit.indexBlob;
      if (isEmpty) return unchanged("up-to-date");
      const damaged = await damage.findDamagedIds(vaultId);
      if ([...edit.bundles, ...edit.factDeltas].some(({ id }) => damaged.has(id))) {
        const local = await files.read(vaultId);
        await files.write({
          ...local,
          ...edit.control,
          bundles: withEntries(local.bundles, edit.bundles),
          factDeltas: withEntries(local.factDeltas, edit.factDeltas),
          indexBlob: edit.indexBlob ?? local.indexBlob,
        });
      } else await files.edit(vaultId, async () => edit);
      return { changed: true };
    } finally {
      wipe(mine.contentKey, theirs?.contentKey);
    }
  }

  /**
   * Merges the vault of the device that has just let this one in. Had this device removed that one earlier, the
   * two would go on without hearing each other: then the host's copy counts, with what was only added here.
   */
  async function join(vault: VaultEnvelope, host?: string): Promise<void> {
    let local = await files.read(vault.vaultId);
    const keys = await device.keys();
    const mine = access.unlock(local, keys);
    let theirs: Opened | undefined;
    try {
      theirs = access.unlock(vault, keys);
      if (addedAt(theirs) !== addedAt(mine)) {
        local = withoutRemovals(local);
        await files.write(local);
      }
      if (host === undefined || mine.meta.holders.some(({ id }) => id === host)) {
        await merge({ ...vault, full: true });
        return;
      }
      refuseLeap(vault, local);
      const removedHolders = mine.meta.removedHolders?.filter(({ id }) => id !== host) ?? [];
      const forgiving = { ...mine, meta: { ...mine.meta, removedHolders } };
      const index = openableIndex(vault.indexBlob, theirs.contentKey);
      const merged = await moveOver(local, vault, forgiving, theirs, index);
      // Above both copies, so that no device that still has the earlier one brings it back.
      await files.write({ ...merged, epoch: Math.max(merged.epoch, local.epoch + 1) });
    } finally {
      wipe(mine.contentKey, theirs?.contentKey);
    }
  }

  return { merge, join };
}
