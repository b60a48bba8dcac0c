/** Opens the conversations that stayed encrypted when their owner gave a passphrase up. */
import { Dialog, errorText } from "#ui/index.ts";
import { deriveSignInKeys } from "../lib/crypto/accountKeys.ts";
import { type Bytes, fromBase64 } from "../lib/crypto/encoding.ts";
import { openEarlierChats } from "../lib/history/earlierChats.ts";
import { ForgottenPassphrase } from "../lib/vault/ForgottenPassphrase.tsx";
import { SecretForm } from "../lib/vault/SecretForm.tsx";

export interface EarlierPassphraseDialogProps {
  /** Of the passphrase. */
  salt: string;
  onOpened(): void;
  onCancel(): void;
}

export function EarlierPassphraseDialog({ salt, onOpened, onCancel }: EarlierPassphraseDialogProps) {
  const open = async (key: Bytes) => {
    if ((await openEarlierChats(salt, key)) === 0) throw new Error("That is not the earlier passphrase.");
    onOpened();
  };
  return (
    <Dialog
      open
      size="sm"
      title="Open your earlier private conversations"
      description="They are encrypted under a passphrase that you have given up since. Once open, they are saved like your other conversations."
      onOpenChange={onCancel}
    >
      <ForgottenPassphrase salt={salt} onKey={open}>
        <SecretForm
          label="Earlier passphrase"
          placeholder="Your passphrase of that time"
          submitLabel="Open them"
          busyLabel="Opening…"
          explain={errorText}
          onCancel={onCancel}
          submit={async (passphrase) => open((await deriveSignInKeys(passphrase, fromBase64(salt))).encKey)}
        />
      </ForgottenPassphrase>
    </Dialog>
  );
}
