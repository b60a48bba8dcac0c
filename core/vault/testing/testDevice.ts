/** Devices with a vault store each, for tests that need more than one of them. */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CodedError } from "#node/errors.ts";
import { writeOwnerFileSync } from "#node/ownerFiles.ts";
import { createInMemoryKeystore } from "../../identity/keystore.ts";
import type { Keystore } from "../../identity/types.ts";
import { createVaultStore, type VaultStoreOptions } from "../store.ts";
import type { TeskConversation } from "../tesk.ts";
import type { NewHolder, VaultChangeEvent, VaultStore } from "../types.ts";

export interface TestDevice {
  store: VaultStore;
  dir: string;
  keystore: Keystore;
  events: VaultChangeEvent["type"][];
  /** The device's public keys, as a vault takes them in. */
  asHolder(): Promise<NewHolder>;
  /** The vault file's text. */
  file(vaultId: string): string;
  /** Changes one character of the first `meta` or `ciphertext` in the vault file. */
  damage(vaultId: string, field: "meta" | "ciphertext"): void;
  /** As a credential store that the user locks or unlocks. */
  setLocked(isLocked: boolean): void;
  /** Another store over the same folder and credential store, as after a restart. */
  restart(options?: Partial<VaultStoreOptions>): VaultStore;
  titles(vaultId: string): Promise<(string | undefined)[]>;
}

export function createTestDevice(options: Partial<VaultStoreOptions> = {}): TestDevice {
  const dir = mkdtempSync(join(tmpdir(), "vault-"));
  const secrets = options.keystore ?? createInMemoryKeystore();
  let isLocked = false;
  const keystore: Keystore = {
    ...secrets,
    async getSecret(account) {
      if (isLocked) throw new CodedError("KEYCHAIN_UNAVAILABLE", "The credential store is locked.");
      return secrets.getSecret(account);
    },
  };
  const pathOf = (vaultId: string) => join(dir, "vaults", `${vaultId}.json`);
  const events: VaultChangeEvent["type"][] = [];
  const restart = (more: Partial<VaultStoreOptions> = {}) =>
    createVaultStore({ dir, keystore, onChange: ({ type }) => events.push(type), ...options, ...more });
  const store = restart();
  return {
    store,
    dir,
    keystore,
    events,
    restart,
    async asHolder() {
      const { deviceId, label, publicKey, kemPublicKey } = await store.getDevice();
      return { id: deviceId, label, publicKey, kemPublicKey };
    },
    file: (vaultId) => readFileSync(pathOf(vaultId), "utf8"),
    damage(vaultId, field) {
      const place = new RegExp(`("${field}":".{50})(.)`);
      const text = readFileSync(pathOf(vaultId), "utf8");
      // As a new file: the times of one that is changed within a tick of the clock stay the same.
      writeOwnerFileSync(
        pathOf(vaultId),
        text.replace(place, (_, start, sign) => start + (sign === "A" ? "B" : "A")),
      );
    },
    setLocked(locked) {
      isLocked = locked;
    },
    titles: async (vaultId) => (await store.readBundles(vaultId)).map(({ title }) => title).sort(),
  };
}

export const removeTestDevice = ({ dir }: TestDevice): void => rmSync(dir, { recursive: true, force: true });

export const conversation = (title: string, text = "Hello"): TeskConversation => ({
  tesk: "0.6.0",
  id: title,
  tool: "corvane",
  title,
  messages: [{ role: "user", content: text }],
});
