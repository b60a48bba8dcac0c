/**
 * The vaults as the window may see them: names, counts, sizes, devices and times. Keys and contents never pass
 * here, and an export goes straight to the file that the user chose.
 */

import { CodedError } from "#node/errors.ts";
import type { Provider } from "../bridge/providers.ts";
import { validateTeamVaultCreate } from "../vault/team-vault-policy.ts";
import type { RecoveryKeys, VaultKind, VaultStore, VaultSummary } from "../vault/types.ts";

export interface BridgeVault {
  vaultId: string;
  name: string;
  kind: VaultKind;
  deviceCount: number;
  sizeBytes: number;
  maxSizeBytes: number;
  keyHolders: { deviceId: string; label: string }[];
  lastSyncAt?: string;
}

export function toBridgeVault(vault: VaultSummary): BridgeVault {
  const { vaultId, name, kind, deviceCount, sizeBytes, maxSizeBytes, keyHolders, lastSyncAt } = vault;
  return {
    vaultId,
    name,
    kind,
    deviceCount,
    sizeBytes,
    maxSizeBytes,
    keyHolders: keyHolders.map(({ deviceId, label }) => ({ deviceId, label })),
    ...(lastSyncAt !== undefined && { lastSyncAt }),
  };
}

export interface VaultProviderOptions {
  store: VaultStore;
  isIdentityConfigured?: () => Promise<boolean>;
  /** Of the present identity. Its phrase opens an encrypted export on any computer. */
  getRecoveryKeys?: () => Promise<RecoveryKeys>;
  /** What lies on this computer and in no vault. It goes into the encrypted export of the personal one. */
  readLocalHistory?: () => AsyncIterable<Uint8Array>;
  /** The path that the user chose, or nothing. */
  chooseExport?: (request: {
    vaultId: string;
    format: "encrypted" | "plaintext";
    name: string;
  }) => Promise<string | null | undefined>;
}

export function createVaultProvider({
  store,
  isIdentityConfigured = async () => true,
  getRecoveryKeys,
  readLocalHistory,
  chooseExport = async () => undefined,
}: VaultProviderOptions): Provider<"vault"> & Pick<VaultStore, "ensurePersonalVault"> {
  return {
    ensurePersonalVault: () => store.ensurePersonalVault(),

    async list() {
      if (await isIdentityConfigured()) await store.ensurePersonalVault();
      return { vaults: (await store.listVaults()).map(toBridgeVault) };
    },

    get: async ({ vaultId }) => toBridgeVault(await store.getVault(vaultId)),

    async createTeamVault({ name }) {
      return store.createVault({ ...validateTeamVaultCreate({ name }), kind: "team" });
    },

    async listMembers({ vaultId }) {
      // Members whose access has ended go first, where this device may remove them.
      await store.sweepExpired(vaultId).catch(() => undefined);
      const members = await store.listMembers(vaultId);
      return {
        members: members.map(({ expiresAt, ...member }) => ({
          ...member,
          ...(typeof expiresAt === "string" && { expiresAt }),
        })),
      };
    },

    async setMemberPolicy({ vaultId, ...policy }) {
      await store.setMemberPolicy(vaultId, policy);
      return { updated: true };
    },

    async removeMember({ vaultId, memberId }) {
      await store.removeMember(vaultId, memberId);
      return { removed: true };
    },

    async exportVault({ vaultId, format }) {
      const { name, kind } = await store.getVault(vaultId);
      const destination = await chooseExport({ vaultId, format, name });
      if (!destination) {
        throw new CodedError("EXPORT_CANCELLED", "The export was cancelled before a location was chosen.");
      }
      if (format !== "encrypted") return store.exportVault(vaultId, format, destination);
      return store.exportVault(vaultId, format, destination, {
        recovery: await getRecoveryKeys?.(),
        history: kind === "personal" ? readLocalHistory?.() : undefined,
      });
    },
  };
}
