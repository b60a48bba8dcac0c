/** Whether a peer is one of the user's own devices: it has to hold the personal vault under the key it proved. */
import type { IsOwnDevice } from "../files/types.ts";
import type { VaultStore } from "../vault/types.ts";

/** A peer that fetches a file asks for thousands of pieces, and each answer opens the vaults. */
const FRESH_MS = 5_000;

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
  let keys: { readonly until: number; readonly byDevice: Promise<ReadonlyMap<string, string>> } | undefined;

  async function holderKeys(): Promise<ReadonlyMap<string, string>> {
    const vaults = await vaultStore.listVaults();
    const personal = vaults.find(({ kind }) => kind === "personal");
    return personal ? vaultStore.holderKeys(personal.vaultId) : new Map();
  }

  return async (peerId) => {
    const device = deviceOf(peerId);
    if (!device) return false;
    if (!keys || now() > keys.until) keys = { until: now() + FRESH_MS, byDevice: holderKeys() };
    const known = await keys.byDevice.catch(() => new Map<string, string>());
    return known.get(device.deviceId)?.toLowerCase() === device.devicePublicKey;
  };
}
