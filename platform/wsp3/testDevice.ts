/** For tests: as much of a vault store as the peer transport uses, for a device whose keys come from a number. */
import { randomUUID } from "node:crypto";
import { deriveKey, fromHex, signingKeys, signText, toHex, verifyText } from "../../core/shared/sodium.ts";
import type { VaultStore } from "../../core/vault/types.ts";

export interface TestDevice {
  readonly vaultStore: VaultStore;
  readonly deviceId: string;
  readonly publicKey: string;
}

/** `holders` are the devices that share this device's one vault, by id and public key. */
export function createTestDevice(
  number: number,
  holders: ReadonlyMap<string, string> = new Map(),
): TestDevice {
  const seed = new Uint8Array(32).fill(number);
  const keys = signingKeys(seed);
  const device = {
    deviceId: randomUUID(),
    label: `Device ${number}`,
    publicKey: toHex(keys.publicKey),
    kemPublicKey: "",
  };
  const vaultStore: Partial<VaultStore> = {
    getDevice: async () => device,
    deriveSecret: async (context) => toHex(deriveKey(seed, 1, context)),
    signWithDevice: async (text) => ({
      deviceId: device.deviceId,
      signature: toHex(signText(text, keys.secretKey)),
    }),
    verifyDeviceSignature(publicKey, text, signature) {
      try {
        return verifyText(text, fromHex(signature), fromHex(publicKey));
      } catch {
        return false;
      }
    },
    listVaults: async () => [
      {
        vaultId: "vault",
        name: "Personal",
        kind: "personal",
        deviceCount: holders.size,
        keyHolders: [...holders.keys()].map((deviceId) => ({ deviceId, label: "", addedAt: 0 })),
        sizeBytes: 0,
        bundleCount: 0,
      },
    ],
    holderKeys: async () => holders,
  };
  return { vaultStore: vaultStore as VaultStore, deviceId: device.deviceId, publicKey: device.publicKey };
}
