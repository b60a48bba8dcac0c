/** Asks for the vault's secret and puts the content key into place. */
import { Dialog } from "#ui/index.ts";
import { setEncryptionKey } from "../crypto/contentKey.ts";
import { authStore } from "../stores/auth.ts";
import { getVaultEmail, unlockLocalVault } from "./localVault.ts";
import { SecretForm } from "./SecretForm.tsx";

export function VaultUnlockModal({
  open,
  onUnlock,
  onCancel,
}: {
  open: boolean;
  onUnlock(): void;
  onCancel(): void;
}) {
  const isShared = authStore((state) => state.user?.encryption_mode === "shared");
  if (!open || isShared) return null;
  const email = getVaultEmail();
  return (
    <Dialog
      open
      size="sm"
      title="Unlock vault"
      description={
        email
          ? `Enter the vault password or passphrase for ${email}`
          : "Enter your vault password or passphrase to use encrypted features"
      }
      onOpenChange={onCancel}
    >
      <SecretForm
        label={<span className="unseen">Password</span>}
        placeholder="Password"
        submitLabel="Unlock"
        busyLabel="Unlocking…"
        explain={() => "Incorrect password"}
        onCancel={onCancel}
        submit={async (password) => {
          const { encKey } = await unlockLocalVault(password);
          setEncryptionKey(encKey);
          onUnlock();
        }}
      />
    </Dialog>
  );
}
