/** Whether a peer is one of the user's own devices: it has to hold the personal vault under the key it proved. */
import type { IsOwnDevice } from "../files/types.ts";
import type { VaultStore } from "../vault/types.ts";
import { keepRecent } from "./recent.ts";

export interface OwnDeviceOptions {
  readonly vaultStore: VaultStore;
  /** The device that proved itself to be behind a peer identity. */
  readonly deviceOf: (peerId: string) => { deviceId: string; devicePublicKey: string } | undefined;
  readonly now?: () => number;
}

export function createOwnDeviceCheck({
  vaultStore,
  deviceOf,
  now = Date.now,
}: OwnDeviceOptions): IsOwnDevice {
  const holderKeys = keepRecent(async () => {
    const vaults = await vaultStore.listVaults();
    const personal = vaults.find(({ kind }) => kind === "personal");
    return personal && vaultStore.holderKeys(personal.vaultId);
  }, now);
  return async (peerId) => {
    const device = deviceOf(peerId);
    if (!device) return false;
    return (await holderKeys())?.get(device.deviceId)?.toLowerCase() === device.devicePublicKey;
  };
}
