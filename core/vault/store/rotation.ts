/** A new content key for a vault: every entry is sealed again, and only the holders that stay get the key. */

import { type Bytes, wipe } from "#node/sodium.ts";
import { mapYielding } from "#node/yielder.ts";
import { generateContentKey } from "../crypto.ts";
import type { VaultEntry, VaultEnvelope, VaultHolder, VaultMeta } from "../types.ts";
import { type Opened, seal, sealJson, unseal, wrapFor } from "./access.ts";

function resealed(ciphertext: string, from: Bytes, to: Bytes): string | undefined {
  try {
    return seal(unseal(ciphertext, from), to);
  } catch {
    return undefined;
  }
}

/** An entry that does not open is carried over as it is: one of them must not keep anybody from being removed. */
export const resealEntries = (
  entries: readonly VaultEntry[],
  from: Bytes,
  to: Bytes,
): Promise<VaultEntry[]> =>
  mapYielding(entries, ({ id, ciphertext }) => ({
    id,
    ciphertext: resealed(ciphertext, from, to) ?? ciphertext,
  }));

/** The index can be built again, so one that does not open is dropped. */
export const resealIndex = (blob: string | null, from: Bytes, to: Bytes): string | null =>
  blob === null ? null : (resealed(blob, from, to) ?? null);

export const withoutMembers = (policies: VaultMeta["policies"], memberIds: readonly string[]) =>
  Object.fromEntries(Object.entries(policies).filter(([memberId]) => !memberIds.includes(memberId)));

/** The holders that stay, and the metadata for their rotation: a member without a device has no policy. */
export function withoutHolders(meta: VaultMeta, deviceIds: readonly string[]) {
  const holders = meta.holders.filter(({ id }) => !deviceIds.includes(id));
  const gone = meta.holders
    .map(({ memberId }) => memberId)
    .filter((memberId) => !holders.some((holder) => holder.memberId === memberId));
  return { holders, meta: { ...meta, policies: withoutMembers(meta.policies, gone) } };
}

/** The vault under a new key for `holders`; `meta` still names those that lose it. */
export async function rotate(
  envelope: VaultEnvelope,
  { contentKey }: Pick<Opened, "contentKey">,
  meta: VaultMeta,
  holders: VaultHolder[],
  now: number,
): Promise<VaultEnvelope> {
  const stay = new Set(holders.map(({ id }) => id));
  const removed = meta.holders
    .filter(({ id }) => !stay.has(id))
    // Never before the device was added, whatever the clock says: a merge compares the two.
    .map(({ id, addedAt }) => ({ id, at: Math.max(now, addedAt) }));
  const earlier = (meta.removedHolders ?? []).filter(({ id }) => !removed.some((entry) => entry.id === id));
  const removedHolders = [...earlier, ...removed];
  const newKey = generateContentKey();
  try {
    return {
      ...envelope,
      epoch: envelope.epoch + 1,
      metaRev: 0,
      wrappedKeys: wrapFor(newKey, holders),
      meta: sealJson({ ...meta, holders, ...(removedHolders.length > 0 && { removedHolders }) }, newKey),
      bundles: await resealEntries(envelope.bundles, contentKey, newKey),
      factDeltas: await resealEntries(envelope.factDeltas, contentKey, newKey),
      indexBlob: resealIndex(envelope.indexBlob, contentKey, newKey),
    };
  } finally {
    wipe(newKey);
  }
}
