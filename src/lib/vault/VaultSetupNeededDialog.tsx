/** A Private-mode account on a browser without its key: bring the key back, or give Private mode up. */
import { useState } from "react";
import { Dialog } from "#ui/index.ts";
import { ENCRYPTION_KEY_CHANGED, getEncryptionKey } from "../crypto/contentKey.ts";
import { authStore } from "../stores/auth.ts";
import { useWindowEvent } from "../useWindowEvent.ts";
import { LeavePrivateMode } from "./ForgottenPassphrase.tsx";
import { VaultInitModal } from "./VaultInitModal.tsx";

/**
 * `onResolved` is called for either outcome, a key in place or Shared mode, so the caller has to
 * look at the account to tell them apart.
 */
export function VaultSetupNeededDialog({ onResolved }: { onResolved(): void }) {
  const email = authStore((state) => state.user?.email);
  // While true, the dialog for the key takes the place of this one; cancelling it leads back to
  // the choice.
  const [initializing, setInitializing] = useState(false);
  // While true, the question about leaving Private mode stands below the two ways, and its button
  // can't be pressed again.
  const [confirming, setConfirming] = useState(false);
  // The key may also come from a dialog that the page had opened before.
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => {
    // While one of this dialog's own ways is under way, the key changes before that way is
    // finished, and its callback reports the end. The key is looked up because the event alone
    // doesn't prove that there is one.
    if (!initializing && !confirming && getEncryptionKey()) onResolved();
  });

  if (initializing) {
    return (
      <VaultInitModal open email={email} onInitialized={onResolved} onCancel={() => setInitializing(false)} />
    );
  }
  // Can't be dismissed, and `onOpenChange` does nothing: the account can't go on here without a
  // key or a change of mode.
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
          Private conversations can only be opened with your passphrase or one of its recovery codes. Corvane
          has no copy of them and cannot recover the conversations for you.
        </p>
        <div className="ways">
          <button type="button" onClick={() => setInitializing(true)}>
            <strong>Set up vault</strong>
            <small>Keep Private mode — enter your passphrase or a recovery code.</small>
          </button>
          <button type="button" disabled={confirming} onClick={() => setConfirming(true)}>
            <strong>Switch to Shared mode</strong>
            <small>Remove encryption requirement — data stored on Corvane servers normally.</small>
          </button>
        </div>
        {confirming && <LeavePrivateMode onLeft={onResolved} onBack={() => setConfirming(false)} />}
      </div>
    </Dialog>
  );
}
