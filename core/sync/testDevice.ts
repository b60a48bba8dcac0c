/** For tests: devices with real vaults in folders of their own, holding one identity, over a network in memory. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { generateMnemonic, identityFromMnemonic, signMessage } from "../identity/crypto.ts";
import { createInMemoryKeystore } from "../identity/keystore.ts";
import type { IdentityFacade } from "../identity/types.ts";
import { createVaultStore } from "../vault/store.ts";
import type { TeskConversation } from "../vault/tesk.ts";
import type { MemoryNetwork } from "./memoryNetwork.ts";

/**
 * The mnemonic is made anew on each call, so two devices share one identity only when a test hands
 * both the same returned object. The secret key stays in the closure and is used just for signing.
 */
export function createTestIdentity(): IdentityFacade {
  const { publicKey, secretKey } = identityFromMnemonic(generateMnemonic());
  return {
    getPublicKey: async () => publicKey,
    signChallenge: async (message) => ({ publicKey, signature: signMessage(message, secretKey) }),
  };
}

export async function createDevice(network: MemoryNetwork, label: string, clock?: () => number) {
  const dir = mkdtempSync(join(tmpdir(), "device-"));
  // Registered before the vault is opened, so the folder goes even when a later step here throws.
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const vaultStore = createVaultStore({
    dir,
    keystore: createInMemoryKeystore(),
    deviceLabel: label,
    ...(clock ? { clock } : {}),
  });
  const device = await vaultStore.getDevice();
  // The network address is the id the vault reports, not the label, so two devices with equal
  // labels still connect under what their own vaults call them.
  return { vaultStore, device, id: device.deviceId, transport: network.connect(device.deviceId) };
}

export const conversation = (id: string, text = "Hello"): TeskConversation => ({
  tesk: "0.6.0",
  id,
  tool: "corvane",
  messages: [{ role: "user", content: text }],
});
