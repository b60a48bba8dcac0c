/** The device identity and the vaults that belong to it. */
import { createVaultProvider } from "../runtime/vaultProvider.ts";
import { safeFileName, utcDate } from "../shared/fileName.ts";
import type { Core, ProviderGroup } from "./core.ts";

export function createVaultsGroup({ shell, stores }: Core): ProviderGroup {
  return {
    providers() {
      const identityStore = stores.getProductionIdentityStore();
      const vaultProvider = createVaultProvider({
        store: stores.getProductionVaultStore(),
        isIdentityConfigured: async () => (await identityStore.getStatus()).configured,
        async chooseExport({ name, format }) {
          const encrypted = format === "encrypted";
          const path = await shell.showSave({
            title: encrypted ? "Export the encrypted vault" : "Export the vault as readable text",
            defaultName: `${safeFileName(name)}-${utcDate()}${encrypted ? ".crvvault.json" : ".json"}`,
          });
          return path ?? undefined;
        },
      });
      return { identityStore, vaultProvider };
    },
  };
}
