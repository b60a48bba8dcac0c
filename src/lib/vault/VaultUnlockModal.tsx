/** Asks for the vault's secret and puts the content key into place. */
import { Dialog } from "#ui/index.ts";
import { setEncryptionKey } from "../crypto/contentKey.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { authStore } from "../stores/auth.ts";
import { ForgottenPassphrase } from "./ForgottenPassphrase.tsx";
import { getVaultEmail, unlockLocalVault } from "./localVault.ts";
import { PassphraseName } from "./PassphraseName.tsx";
import { hasOwnPassphrase } from "./privateMode.ts";
import { SecretForm } from "./SecretForm.tsx";

/**
 * Both sets have the same fields, so the form below needs no further distinction for its texts.
 */
const TEXTS = {
  passphrase: {
    ask: "Enter the passphrase that you chose for Private mode",
    label: "Passphrase",
    failure: "Incorrect passphrase",
  },
  password: {
    ask: "Enter your vault password or passphrase to use encrypted features",
    label: "Password",
    failure: "Incorrect password",
  },
} as const;

export function VaultUnlockModal({
  open,
  onUnlock,
  onCancel,
}: {
  open: boolean;
  onUnlock(): void;
  onCancel(): void;
}) {
  const user = authStore((state) => state.user);
  // Shared mode asks for nothing here, even if `open` is set. A user who isn't known yet is still
  // asked, with the texts for a password.
  if (!open || user?.encryption_mode === "shared") return null;
  // The test for null also lets the code below read the salt from `user`.
  const isPassphrase = user !== null && hasOwnPassphrase(user);
  const texts = TEXTS[isPassphrase ? "passphrase" : "password"];
  const email = getVaultEmail();

  // Both the typed secret and a recovery code end here. The key is put into place before
  // `onUnlock`, so that whoever waited for it finds it there.
  const unlock = (key: Bytes) => {
    setEncryptionKey(key);
    onUnlock();
  };
  // Whatever `unlockLocalVault` rejects with, the user reads the same text, and `unlock` isn't
  // reached, so the present key stays as it was.
  const form = (
    <SecretForm
      label={<span className="unseen">{texts.label}</span>}
      placeholder={texts.label}
      submitLabel="Unlock"
      busyLabel="Unlocking…"
      explain={() => texts.failure}
      onCancel={onCancel}
      submit={async (secret) => unlock((await unlockLocalVault(secret)).encKey)}
    >
      {isPassphrase && <PassphraseName />}
    </SecretForm>
  );
  // The address is named for a password vault alone. Giving Private mode up ends in `onCancel`,
  // not `onUnlock`, since no key has come.
  return (
    <Dialog
      open
      size="sm"
      title="Unlock vault"
      description={email && !isPassphrase ? `Enter the vault password or passphrase for ${email}` : texts.ask}
      onOpenChange={onCancel}
    >
      {isPassphrase ? (
        <ForgottenPassphrase salt={user.encryption_salt ?? ""} onKey={unlock} onLeft={onCancel}>
          {form}
        </ForgottenPassphrase>
      ) : (
        form
      )}
    </Dialog>
  );
}
