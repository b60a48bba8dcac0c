/** Asks for an unlock when an operation needs the content key. The page renders the dialog. */
import { useCallback, useRef, useState } from "react";
import { getEncryptionKey } from "../crypto/contentKey.ts";
import { authStore } from "../stores/auth.ts";
import { hasLocalVault } from "./localVault.ts";

/** Whether the unlock dialog has anything to ask for. */
export const canUnlockVault = (): boolean =>
  hasLocalVault() && authStore.getState().user?.encryption_mode !== "shared";

export function useVault() {
  const [unlockModalOpen, setOpen] = useState(false);
  /** All who wait get the outcome of the one dialog. */
  const waiting = useRef<((unlocked: boolean) => void)[]>([]);

  const ensureUnlocked = useCallback(async (): Promise<boolean> => {
    if (getEncryptionKey()) return true;
    if (!canUnlockVault()) return false;
    setOpen(true);
    return new Promise<boolean>((resolve) => waiting.current.push(resolve));
  }, []);

  const settle = useCallback((unlocked: boolean) => {
    setOpen(false);
    for (const resolve of waiting.current.splice(0)) resolve(unlocked);
  }, []);

  return {
    unlockModalOpen,
    ensureUnlocked,
    handleUnlock: useCallback(() => settle(true), [settle]),
    handleCancel: useCallback(() => settle(false), [settle]),
  };
}
