/** A device has one personal vault. When it joins another device's, the entries of its own move over. */
import type { VaultEntry, VaultEnvelope, VaultStore } from "../types.ts";
import type { Opened } from "./access.ts";
import { openable } from "./damage.ts";
import type { StoreParts } from "./parts.ts";
import { resealEntries, rotate } from "./rotation.ts";

export function createMoveOperation({ access, files, clock }: StoreParts): Pick<VaultStore, "moveVault"> {
  /** Entries keep their ids, so a move that is repeated, here or by another device, doubles nothing. */
  const copyEntries = (source: VaultEnvelope, sourceKey: Uint8Array, intoId: string) =>
    access.edit(intoId, "contribute", async ({ contentKey }) => {
      const { bundleIds, factIds } = await files.outline(intoId);
      const there = new Set([...bundleIds, ...factIds]);
      const reseal = (entries: VaultEntry[]) =>
        resealEntries(
          entries.filter(({ id }) => !there.has(id)),
          sourceKey,
          contentKey,
        );
      return { bundles: await reseal(source.bundles), factDeltas: await reseal(source.factDeltas) };
    });

  /**
   * An empty vault that takes no entries and has removed its other devices. They are told so when they next ask
   * for news; without it they would go on reporting that they are in step.
   */
  function createMarker(source: VaultEnvelope, opened: Opened, replacedBy: string): Promise<VaultEnvelope> {
    const { meta, deviceId, memberId } = opened;
    return rotate(
      { ...source, bundles: [], factDeltas: [] },
      opened,
      { ...meta, replacedBy, policies: { [memberId]: { memberId, role: "read" } } },
      meta.holders.filter(({ id }) => id === deviceId),
      clock(),
    );
  }

  async function move(vaultId: string, intoId: string): Promise<void> {
    await access.using(await files.readEntries(vaultId), "read", async (opened, source) => {
      const bundles = await openable(source.bundles, opened.contentKey);
      const factDeltas = await openable(source.factDeltas, opened.contentKey);
      await copyEntries({ ...source, bundles, factDeltas }, opened.contentKey, intoId);
      if (bundles.length < source.bundles.length || factDeltas.length < source.factDeltas.length)
        await files.setAside(vaultId);
      if (opened.meta.holders.length > 1) await files.write(await createMarker(source, opened, intoId));
      else await files.remove(vaultId);
    });
  }

  return {
    async moveVault(vaultId, intoId) {
      if (vaultId === intoId) return;
      // One move at a time, since each holds the queues of two vaults.
      await access.inTurn("move", () => access.inTurn(vaultId, () => move(vaultId, intoId)));
      access.emit("vault-removed", vaultId);
      access.emit("bundle-added", intoId);
    },
  };
}
