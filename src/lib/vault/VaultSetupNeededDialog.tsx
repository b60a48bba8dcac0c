/** A Private-mode account on a browser without its key: bring the key back, or give Private mode up. */
import { useState } from "react";
import { Button, Dialog, Notice } from "#ui/index.ts";
import { apiClient } from "../api/client.ts";
import { failureText } from "../api/errors.ts";
import { authStore } from "../stores/auth.ts";
import { switchEncryptionMode } from "./encryptionMode.ts";
import { VaultInitModal } from "./VaultInitModal.tsx";

export function VaultSetupNeededDialog({ onResolved }: { onResolved(): void }) {
  const email = authStore((state) => state.user?.email);
  const [initializing, setInitializing] = useState(false);
  const [confirming, setConfirming] = useState(false);
  const [switching, setSwitching] = useState(false);
  const [error, setError] = useState("");

  const switchToShared = async () => {
    setConfirming(false);
    setSwitching(true);
    setError("");
    try {
      await switchEncryptionMode(null, null, () => apiClient.post("/v1/user/encryption/disable"));
      onResolved();
    } catch (failure) {
      setError(failureText(failure, "Failed to switch mode"));
    } finally {
      setSwitching(false);
    }
  };

  if (initializing) {
    return (
      <VaultInitModal open email={email} onInitialized={onResolved} onCancel={() => setInitializing(false)} />
    );
  }
  return (
    <Dialog
      open
      size="sm"
      dismissible={false}
      title="Vault setup needed"
      description="Your account is in Private mode, but no local vault is set up on this device."
      onOpenChange={() => {}}
    >
      <div className="stack">
        <p>
          Private conversations can only be opened with your passphrase. Corvane has no copy of it and cannot
          recover them for you. If the passphrase is lost, the encrypted conversations already saved cannot be
          recovered.
        </p>
        {error && (
          <Notice kind="error" role="alert">
            {error}
          </Notice>
        )}
        <div className="ways">
          <button type="button" disabled={switching} onClick={() => setInitializing(true)}>
            <strong>Set up vault</strong>
            <small>Keep Private mode — create a passphrase to protect your data.</small>
          </button>
          <button type="button" disabled={confirming || switching} onClick={() => setConfirming(true)}>
            <strong>{switching ? "Switching…" : "Switch to Shared mode"}</strong>
            <small>Remove encryption requirement — data stored on Corvane servers normally.</small>
          </button>
        </div>
        {confirming && (
          <div className="stack" role="alertdialog" aria-label="Confirm switch to Shared mode">
            <Notice kind="warning">
              Switch to Shared mode? Conversations already saved with Private encryption stay unreadable,
              because they cannot be decrypted without the passphrase. This cannot be undone.
            </Notice>
            <Button variant="danger" onClick={switchToShared}>
              Switch and leave old chats unreadable
            </Button>
            <Button autoFocus onClick={() => setConfirming(false)}>
              Keep Private mode
            </Button>
          </div>
        )}
      </div>
    </Dialog>
  );
}
