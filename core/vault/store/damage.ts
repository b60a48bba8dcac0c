/**
 * Entries that do not open. They count as lacking, so that another device's sound copy replaces them. Finding
 * them means decrypting the vault, so the result is kept until the file changes.
 */
import { fromBase64, wipe } from "#node/sodium.ts";
import { mapYielding } from "#node/yielder.ts";
import { decryptStream } from "../crypto.ts";
import type { VaultEntry } from "../types.ts";
import type { VaultAccess } from "./access.ts";
import type { DeviceAccess } from "./device.ts";
import type { VaultFiles, VaultOutline } from "./files.ts";

function opens(ciphertext: string, key: Uint8Array): boolean {
  try {
    decryptStream(fromBase64(ciphertext), key);
    return true;
  } catch {
    return false;
  }
}

/** Leaves out what does not open: such an entry would make the vault unreadable. */
export async function openable(entries: readonly VaultEntry[], key: Uint8Array): Promise<VaultEntry[]> {
  const sound = await mapYielding(entries, ({ ciphertext }) => opens(ciphertext, key));
  return entries.filter((_, index) => sound[index]);
}

export const openableIndex = (blob: string | null, key: Uint8Array): string | null =>
  blob !== null && opens(blob, key) ? blob : null;

export type DamageCheck = ReturnType<typeof createDamageCheck>;

export function createDamageCheck({
  access,
  files,
  device,
}: {
  access: VaultAccess;
  files: VaultFiles;
  device: DeviceAccess;
}) {
  const checks = new Map<string, { stamp: string; damaged: Promise<ReadonlySet<string>> }>();

  async function check(vaultId: string): Promise<ReadonlySet<string>> {
    const vault = await files.readEntries(vaultId);
    const { contentKey } = access.unlock(vault, await device.keys());
    try {
      const entries = [...vault.bundles, ...vault.factDeltas];
      const sound = new Set(await openable(entries, contentKey));
      return new Set(entries.filter((entry) => !sound.has(entry)).map(({ id }) => id));
    } finally {
      wipe(contentKey);
    }
  }

  async function findDamagedIds(vaultId: string): Promise<ReadonlySet<string>> {
    const stamp = await files.stamp(vaultId);
    const known = checks.get(vaultId);
    if (known?.stamp === stamp) return known.damaged;
    const damaged = check(vaultId);
    checks.set(vaultId, { stamp, damaged });
    damaged.catch(() => checks.delete(vaultId));
    return damaged;
  }

  return {
    findDamagedIds,

    /** A read has met a damaged entry. A failing disk changes a file without changing its times. */
    forget: (vaultId: string): void => void checks.delete(vaultId),

    /** The vault's outline without the ids of damaged entries. */
    async readSoundOutline(vaultId: string): Promise<VaultOutline> {
      const outline = await files.outline(vaultId);
      const damaged = await findDamagedIds(vaultId);
      const sound = (ids: string[]) => ids.filter((id) => !damaged.has(id));
      return { ...outline, bundleIds: sound(outline.bundleIds), factIds: sound(outline.factIds) };
    },
  };
}
