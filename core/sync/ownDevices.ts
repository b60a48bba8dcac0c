/** Which peers are the user's own devices: they have to hold the personal vault under the key they proved. */
import type { VaultStore } from "../vault/types.ts";
import { keepRecent } from "./recent.ts";

export interface OwnDevicesOptions {
  readonly vaultStore: VaultStore;
  /** The device that proved itself to be behind a peer identity. */
  readonly deviceOf: (peerId: string) => { deviceId: string; devicePublicKey: string } | undefined;
  /** Milliseconds on a clock that is never set. */
  readonly elapsed?: () => number;
}

export interface OwnDevices {
  isOwnDevice(peerId: string): Promise<boolean>;
  /** Its label, told apart from an earlier device's of the same label; undefined for anybody else's device. */
  nameOf(peerId: string): Promise<string | undefined>;
}

/** Computers are renamed, and their owner tells them apart by their names. */
export async function tellOwnName(vaultStore: VaultStore): Promise<void> {
  const own = await vaultStore.getDevice();
  for (const { vaultId, keyHolders, removed } of await vaultStore.listVaults())
    if (
      !removed &&
      keyHolders.some(({ deviceId, label }) => deviceId === own.deviceId && label !== own.label)
    )
      await vaultStore.renameOwnHolder(vaultId);
}

/** Its label, and for a later one of the same label a part of its id beside it. */
export function nameDevice<Device extends { label: string }>(
  device: Device,
  all: readonly Device[],
  id: string,
): string {
  const { label } = device;
  return all.find((other) => other.label === label) === device ? label : `${label} (${id.slice(0, 4)})`;
}

export function createOwnDevices({ vaultStore, deviceOf, elapsed }: OwnDevicesOptions): OwnDevices {
  const load = keepRecent(async () => {
    const vaults = await vaultStore.listVaults();
    const personal = vaults.find(({ kind }) => kind === "personal");
    const holders = personal ? await vaultStore.getHolders(personal.vaultId) : [];
    return { holders, isRemoved: personal?.removed === true };
  }, elapsed);

  async function nameOf(peerId: string): Promise<string | undefined> {
    const device = deviceOf(peerId);
    if (!device) return undefined;
    const { holders } = await load();
    const holder = holders.find(({ id }) => id === device.deviceId);
    if (holder?.publicKey.toLowerCase() !== device.devicePublicKey) return undefined;
    return nameDevice(holder, holders, holder.id);
  }

  return {
    nameOf,
    // A device that was removed itself still asks the others by their names, and hears that they share nothing any more.
    isOwnDevice: async (peerId) => (await nameOf(peerId)) !== undefined && !(await load()).isRemoved,
  };
}
