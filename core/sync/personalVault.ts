/** Only the first personal vault is read, so a device keeps no second one. */
import type { VaultStore } from "../vault/types.ts";

const listPersonalVaults = async (vaultStore: VaultStore) =>
  (await vaultStore.listVaults()).filter(({ kind }) => kind === "personal");

/** After pairing: what this device held moves into the personal vault that the granting device uses. */
export async function joinGrantedVault(vaultStore: VaultStore, grantedIds: readonly string[]): Promise<void> {
  const ids = (await listPersonalVaults(vaultStore)).map(({ vaultId }) => vaultId);
  const granted = grantedIds.find((id) => ids.includes(id));
  if (granted) for (const id of ids) await vaultStore.moveVault(id, granted);
}

/** Finishes a move that was cut short, or that an earlier version never made. */
export async function gatherLeftoverVaults(vaultStore: VaultStore): Promise<void> {
  const [first, ...others] = await listPersonalVaults(vaultStore);
  if (!first) return;
  for (const { vaultId, deviceCount, removed } of others)
    if (deviceCount === 1 || removed) await vaultStore.moveVault(vaultId, first.vaultId);
}
