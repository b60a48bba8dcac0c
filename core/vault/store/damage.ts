/**
 * Entries that do not open, and those that were emptied here. The damaged ones count as lacking, so that another
 * device's sound copy replaces them. Finding them means decrypting the vault, so the result is kept until the file
 * changes.
 */
import { fromBase64, wipe } from "#node/sodium.ts";
import { mapYielding } from "#node/yielder.ts";
import { decryptStream } from "../crypto.ts";
import type { VaultEntry } from "../types.ts";
import type { VaultAccess } from "./access.ts";
import type { DeviceAccess } from "./device.ts";
import { isEmptied } from "./envelope.ts";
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

export interface SoundOutline extends VaultOutline {
  /** Of the bundles: what was removed here. Their ids keep them from coming back, and nothing of them is sent. */
  emptiedIds: string[];
}

interface Findings {
  damaged: ReadonlySet<string>;
  emptied: ReadonlySet<string>;
}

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
  const checks = new Map<string, { stamp: string; findings: Promise<Findings> }>();

  async function check(vaultId: string): Promise<Findings> {
    const keys = await device.keys();
    let contentKey: Buffer | undefined;
    const damaged = new Set<string>();
    const emptied = new Set<string>();
    try {
      await files.lookThrough(vaultId, (entry, head) => {
        contentKey ??= access.unlock(head, keys).contentKey;
        if (!opens(entry.ciphertext, contentKey)) damaged.add(entry.id);
        else if (isEmptied(entry)) emptied.add(entry.id);
      });
      return { damaged, emptied };
    } finally {
      wipe(contentKey);
    }
  }

  async function look(vaultId: string): Promise<Findings> {
    const stamp = await files.stamp(vaultId);
    const known = checks.get(vaultId);
    if (known?.stamp === stamp) return known.findings;
    const findings = check(vaultId);
    checks.set(vaultId, { stamp, findings });
    findings.catch(() => checks.delete(vaultId));
    return findings;
  }

  return {
    findDamagedIds: async (vaultId: string) => (await look(vaultId)).damaged,

    /** A read has met a damaged entry. A failing disk changes a file without changing its times. */
    forget: (vaultId: string): void => void checks.delete(vaultId),

    /** The vault's outline without the ids of damaged entries. */
    async readSoundOutline(vaultId: string): Promise<SoundOutline> {
      const outline = await files.outline(vaultId);
      const { damaged, emptied } = await look(vaultId);
      const sound = (ids: string[]) => ids.filter((id) => !damaged.has(id));
      return {
        ...outline,
        bundleIds: sound(outline.bundleIds),
        factIds: sound(outline.factIds),
        emptiedIds: outline.bundleIds.filter((id) => emptied.has(id)),
      };
    },
  };
}
