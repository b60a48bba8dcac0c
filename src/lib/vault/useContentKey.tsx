/** Gets the content key into this tab: from the device, from the vault, or by making a vault where there is none. */
import { type ReactNode, useState } from "react";
import { restoreEncryptionKey } from "../crypto/contentKey.ts";
import { authStore } from "../stores/auth.ts";
import { canUnlockVault, useVault } from "./useVault.ts";
import { VaultInitModal } from "./VaultInitModal.tsx";
import { VaultUnlockModal } from "./VaultUnlockModal.tsx";

/** `const [ensureKey, dialogs] = useContentKey()`: render `dialogs`; `ensureKey()` is false when the user cancels. */
export function useContentKey(): readonly [() => Promise<boolean>, ReactNode] {
  const email = authStore((state) => state.user?.email);
  const vault = useVault();
  const [initializing, setInitializing] = useState<{ settle(done: boolean): void } | null>(null);

  const ensureKey = async () => {
    if ((await restoreEncryptionKey()) || canUnlockVault()) return vault.ensureUnlocked();
    return new Promise<boolean>((settle) => setInitializing({ settle }));
  };
  const endInitializing = (done: boolean) => {
    initializing?.settle(done);
    setInitializing(null);
  };

  const dialog = initializing ? (
    <VaultInitModal
      open
      email={email}
      onInitialized={() => endInitializing(true)}
      onCancel={() => endInitializing(false)}
    />
  ) : (
    <VaultUnlockModal
      open={vault.unlockModalOpen}
      onUnlock={vault.handleUnlock}
      onCancel={vault.handleCancel}
    />
  );
  return [ensureKey, dialog];
}
