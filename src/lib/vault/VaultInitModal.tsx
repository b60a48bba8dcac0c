/** Makes a vault on this browser for an account that has none here. */
import { useEffect, useState } from "react";
import { Dialog, LoadingState } from "../../../ui/index.ts";
import type { SessionUser } from "../api/types.ts";
import { deriveSignInKeys } from "../crypto/accountKeys.ts";
import { setEncryptionKey } from "../crypto/contentKey.ts";
import { type Bytes, fromBase64, randomBytes } from "../crypto/encoding.ts";
import { fetchSessionUser } from "../session.ts";
import { authStore } from "../stores/auth.ts";
import { fetchAccountSalt } from "./accountSalt.ts";
import { saveLocalVault, saveVaultEmail, type VaultContent } from "./localVault.ts";
import { hasOwnPassphrase } from "./privateMode.ts";
import { SecretForm } from "./SecretForm.tsx";
import { opensStoredVendorKeys } from "./vendorKeySync.ts";

const SHORTEST_SALT = 8;

type Account = "password" | "no-password" | "own-passphrase";

const TEXTS = {
  "no-password": {
    paragraphs: [
      "Choose a vault passphrase for your encrypted vendor keys. This is separate from your Google or GitHub password and never leaves this device.",
      "You will use this passphrase to unlock encrypted keys after a page reload.",
    ],
    label: "Vault passphrase",
    placeholder: "Create a vault passphrase",
    submit: "Create encrypted vault",
    failure: "Could not create your encrypted vault. Please try again.",
  },
  password: {
    paragraphs: [
      "Enter your password to initialize encryption on this browser. Your vendor keys will be protected end-to-end — we only store ciphertext.",
    ],
    label: "Password",
    placeholder: "Your account password",
    submit: "Initialize encryption",
    failure:
      "Your account encryption is not configured. Set a password in Security settings, then try again.",
  },
  "own-passphrase": {
    paragraphs: [
      "Enter the passphrase that you chose for Private mode. It opens your encrypted conversations on this browser and never leaves it.",
    ],
    label: "Passphrase",
    placeholder: "Your Private mode passphrase",
    submit: "Initialize encryption",
    failure: "Could not create your encrypted vault. Please try again.",
  },
} as const;

const kindOf = (user: SessionUser | null): Account =>
  user && hasOwnPassphrase(user)
    ? "own-passphrase"
    : user?.has_password === false
      ? "no-password"
      : "password";

async function saltFor(account: Account, user: SessionUser | null, email: string): Promise<Bytes> {
  if (account === "own-passphrase") return fromBase64(user?.encryption_salt ?? "");
  const salt = await fetchAccountSalt(email);
  if (salt.length >= SHORTEST_SALT) return salt;
  if (account === "password") throw new Error("Account encryption is not configured");
  console.warn("OAuth account returned a short vault salt");
  return randomBytes(16);
}

export interface VaultInitModalProps {
  open: boolean;
  email: string | undefined;
  onInitialized(content: VaultContent): void;
  onCancel(): void;
}

export function VaultInitModal({ open, ...rest }: VaultInitModalProps) {
  if (!open) return null;
  return (
    <Dialog open size="sm" title="Enable encrypted vendor keys" onOpenChange={rest.onCancel}>
      <VaultInitForm {...rest} />
    </Dialog>
  );
}

/** A key that opens nothing of what is stored comes from a typing error, or from before a change of password. */
class UnprovenSecret extends Error {}

function VaultInitForm({ email, onInitialized, onCancel }: Omit<VaultInitModalProps, "open">) {
  const [known, setKnown] = useState<{ user: SessionUser | null } | null>(null);
  const [doubted, setDoubted] = useState<string | null>(null);

  useEffect(() => {
    if (!email) return;
    let mounted = true;
    void fetchSessionUser().then((user) => {
      // Taken for another kind of account, this one would get the wrong key.
      if (mounted) setKnown({ user: user ?? authStore.getState().user });
    });
    return () => {
      mounted = false;
    };
  }, [email]);

  if (!known || !email) return <LoadingState label="Checking account…" />;
  const account = kindOf(known.user);
  const texts = TEXTS[account];

  const initialize = async (secret: string) => {
    const { encKey, salt } = await deriveSignInKeys(secret, await saltFor(account, known.user, email));
    if (doubted !== secret && !(await opensStoredVendorKeys(encKey))) {
      setDoubted(secret);
      throw new UnprovenSecret();
    }
    await saveLocalVault(secret, encKey, salt);
    saveVaultEmail(email);
    setEncryptionKey(encKey);
    onInitialized({ encKey, salt });
  };

  return (
    <SecretForm
      key={account}
      label={texts.label}
      placeholder={texts.placeholder}
      autoComplete={account === "no-password" ? "new-password" : "current-password"}
      submitLabel={doubted === null ? texts.submit : "Use it anyway"}
      busyLabel="Initializing…"
      submit={initialize}
      explain={(failure) => {
        if (failure instanceof UnprovenSecret) {
          return "This does not open the vendor keys you saved earlier. Check what you typed, or use it anyway and enter those keys again.";
        }
        console.error("Vault initialization failed", failure);
        return texts.failure;
      }}
      onCancel={onCancel}
    >
      {texts.paragraphs.map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
    </SecretForm>
  );
}
