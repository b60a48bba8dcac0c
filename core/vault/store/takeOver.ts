/**
 * A copied computer keeps what it holds, under keys of its own, and is alone in its vaults: the others know the device
 * that it is a copy of, and let this one in by its code. Cut short, this goes on at the next start.
 */
import { wipe } from "#node/sodium.ts";
import { isVaultError } from "../errors.ts";
import type { VaultDevice, VaultDeviceKeys } from "../types.ts";
import { sealJson, unlock, wrapFor } from "./access.ts";
import type { VaultHead } from "./envelope.ts";
import type { VaultFiles } from "./files.ts";
import type { VaultEdit } from "./pieces.ts";
import { withoutHolders } from "./rotation.ts";

export const createTakeOver =
  (files: VaultFiles, clock: () => number) =>
  async (
    { deviceId: id, label, publicKey, kemPublicKey }: VaultDevice,
    earlier: VaultDeviceKeys & { id: string },
  ): Promise<void> => {
    async function changeHolder(head: VaultHead): Promise<VaultEdit | undefined> {
      const holds = (deviceId: string) =>
        head.wrappedKeys.some(({ recipientId }) => recipientId === deviceId);
      if (holds(id) || !holds(earlier.id)) return undefined;
      const { contentKey, meta: before, memberId } = unlock(head, earlier);
      try {
        const own = { id, memberId, label, publicKey, kemPublicKey, addedAt: clock() };
        const { meta, holders } = withoutHolders(
          { ...before, holders: [...before.holders, own] },
          before.holders.map((holder) => holder.id),
        );
        const control = {
          wrappedKeys: wrapFor(contentKey, holders),
          meta: sealJson({ ...meta, holders }, contentKey),
          metaRev: head.metaRev + 1,
        };
        return { control };
      } finally {
        wipe(contentKey);
      }
    }

    for (const vaultId of await files.ids())
      await files.edit(vaultId, changeHolder).catch((failure) => {
        // A damaged vault stays as it is, and is reported as such.
        if (!isVaultError(failure)) throw failure;
      });
  };
