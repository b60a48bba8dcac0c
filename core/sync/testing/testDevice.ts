/** For tests: devices with real vaults, holding one identity, over a network in memory. */
import { onTestFinished } from "vitest";
import { generateMnemonic, identityFromMnemonic, signMessage } from "../../identity/crypto.ts";
import type { IdentityFacade } from "../../identity/types.ts";
import { createTestDevice, removeTestDevice } from "../../vault/testing/testDevice.ts";
import type { MemoryNetwork } from "./memoryNetwork.ts";

/**
 * Pass one returned object to several devices to give them the same identity: a second call makes
 * another mnemonic and so other keys.
 */
export function createTestIdentity(): IdentityFacade {
  const { publicKey, secretKey } = identityFromMnemonic(generateMnemonic());
  return {
    getPublicKey: async () => publicKey,
    signChallenge: async (message) => ({ publicKey, signature: signMessage(message, secretKey) }),
  };
}

export async function createDevice(network: MemoryNetwork, deviceLabel: string, clock = Date.now) {
  const device = createTestDevice({ deviceLabel, clock });
  // Comes before the first await, so the device is removed even if `getDevice` fails.
  onTestFinished(() => removeTestDevice(device));
  // The vault's own device id becomes the address on the network, so peers name this device as its
  // vault does.
  const { deviceId } = await device.store.getDevice();
  const { store: vaultStore, dir, damage, setLocked } = device;
  return { vaultStore, dir, damage, setLocked, id: deviceId, transport: network.connect(deviceId) };
}
