/**
 * The process's one credential store, identity and set of vaults, each made at its first use: by then the
 * data folder is the one that the self-check may have put in its place.
 */
import { hostname } from "node:os";
import { readComputerMarks } from "#node/computerMarks.ts";
import { createCorvaneApiClient } from "../identity/corvaneApiClient.ts";
import { createDefaultKeystore, createInMemoryKeystore } from "../identity/keystore.ts";
import { createIdentityStore } from "../identity/store.ts";
import { dataPath } from "../paths.ts";
import { once } from "../shared/once.ts";
import type { Shell } from "../shell/types.ts";
import { createVaultStore } from "../vault/store.ts";
import type { VaultChangeEvent, VaultStore } from "../vault/types.ts";

/** A device that was removed by the others is on its own again. */
const isPaired = async (store: VaultStore): Promise<boolean> =>
  (await store.listVaults()).some(({ keyHolders, removed }) => keyHolders.length > 1 && !removed);

export function createStores({ shell, smokeTest }: { shell: Shell; smokeTest: boolean }) {
  const listeners = new Set<(event: VaultChangeEvent) => void>();
  const restoreListeners = new Set<() => void>();
  const getProductionKeystore = once(() => (smokeTest ? createInMemoryKeystore() : createDefaultKeystore()));
  const getProductionVaultStore = once(() =>
    createVaultStore({
      dir: dataPath(shell, "vault"),
      keystore: getProductionKeystore(),
      // What the user's other devices call this one.
      deviceLabel: hostname(),
      readComputer: readComputerMarks,
      onChange: (event) => {
        for (const listener of listeners) listener(event);
      },
    }),
  );
  return {
    getProductionKeystore,
    getProductionIdentityStore: once(() => {
      const store = createIdentityStore({
        keystore: getProductionKeystore(),
        apiClient: createCorvaneApiClient(),
        statePath: dataPath(shell, "identityState"),
        isPaired: () => isPaired(getProductionVaultStore()),
      });
      return {
        ...store,
        async restoreFromRecoveryPhrase(payload: { candidateRecoveryPhrase: string }) {
          const restored = await store.restoreFromRecoveryPhrase(payload);
          for (const listener of restoreListeners) listener();
          return restored;
        },
      };
    }),
    /** Another identity may be in force from then on. */
    onIdentityRestored: (listener: () => void) => void restoreListeners.add(listener),
    getProductionVaultStore,
    onVaultChange(listener: (event: VaultChangeEvent) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export type Stores = ReturnType<typeof createStores>;
