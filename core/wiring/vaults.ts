/** The device identity and the vaults that belong to it. */

import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { allowUnlockQuestion } from "../identity/keystore.ts";
import { createVaultProvider } from "../runtime/vaultProvider.ts";
import { safeFileName, utcDate } from "../shared/fileName.ts";
import { once } from "../shared/once.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";

const SWEEP_INTERVAL_MS = 60_000;

export function createVaultsGroup(
  { shell, stores }: Core,
  { getLocalHistory }: Pick<MemoryGroup, "getLocalHistory">,
): ProviderGroup {
  // A failed sweep is logged and goes no further, so the interval carries on and no rejection is
  // left unhandled.
  const sweep = () =>
    stores
      .getProductionVaultStore()
      .sweepAllExpired()
      .catch((failure) => {
        log.warn(`membership expiry sweep failed: ${messageOf(failure)}`);
      });
  /** Members whose time is over lose the key while the application runs. */
  const startExpirySweep = once(() => {
    // The interval first fires after a minute, so memberships that ran out while the application
    // was closed are swept right away.
    void sweep();
    // Without `unref` this timer alone would keep the process alive.
    return setInterval(sweep, SWEEP_INTERVAL_MS).unref();
  });
  let timer: NodeJS.Timeout | undefined;
  return {
    attachWindow() {
      timer = startExpirySweep();
    },
    // Before a window is attached `timer` is undefined, which `clearInterval` accepts.
    stop: () => clearInterval(timer),
    providers() {
      const identityStore = stores.getProductionIdentityStore();
      const vaultProvider = createVaultProvider({
        store: stores.getProductionVaultStore(),
        isIdentityConfigured: async () => (await identityStore.getStatus()).configured,
        getRecoveryKeys: () => identityStore.getRecoveryKeys(),
        // The history is looked up when it is read, not while the providers are built.
        readLocalHistory: () => getLocalHistory().read(),
        async chooseExport({ name, format }) {
          const encrypted = format === "encrypted";
          // A vault "Work" exported encrypted on 2 March 2026 is offered as
          // "Work-2026-03-02.crvvault.json".
          const path = await shell.showSave({
            title: encrypted ? "Export the encrypted vault" : "Export the vault as readable text",
            defaultName: `${safeFileName(name)}-${utcDate()}${encrypted ? ".crvvault.json" : ".json"}`,
          });
          return path ?? undefined;
        },
      });
      // The window asks this when it opens, and when its user presses "Try again".
      const getStatus = () => {
        allowUnlockQuestion();
        return identityStore.getStatus();
      };
      // The replaced `getStatus` is for the window alone: `isIdentityConfigured` above uses the
      // store's own and so never calls `allowUnlockQuestion`. The spread copies own properties
      // only, so methods on a prototype would be lost.
      return { identityStore: { ...identityStore, getStatus }, vaultProvider };
    },
  };
}
