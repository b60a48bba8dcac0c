/** Tells why an encrypted history lists no titles, and asks for what opens them. */
import { useState } from "react";
import { LinkButton } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { hasLocalVault } from "../../../lib/vault/localVault.ts";
import { VaultInitModal } from "../../../lib/vault/VaultInitModal.tsx";
import { VaultUnlockModal } from "../../../lib/vault/VaultUnlockModal.tsx";

/**
 * Which dialog stands ready depends on `hasLocalVault()`, asked anew at each render and not
 * subscribed to: with a vault in this browser it is unlocked, without one it is set up.
 */
export function LockedTitles() {
  const email = authStore((state) => state.user?.email);
  const [isOpen, setOpen] = useState(false);
  // Serves success and cancel alike. Nothing here loads the list again: `useHistoryList` does that
  // when `ENCRYPTION_KEY_CHANGED` is fired.
  const close = () => setOpen(false);
  return (
    <>
      <p className="note">
        Your titles are encrypted, and this browser does not have their key.{" "}
        <LinkButton onClick={() => setOpen(true)}>Enter your passphrase</LinkButton>
      </p>
      {hasLocalVault() ? (
        <VaultUnlockModal open={isOpen} onUnlock={close} onCancel={close} />
      ) : (
        <VaultInitModal open={isOpen} email={email} onInitialized={close} onCancel={close} />
      )}
    </>
  );
}
