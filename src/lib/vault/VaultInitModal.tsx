/** Makes a vault on this browser for an account that has none here. */
import { useEffect, useState } from "react";
import { Dialog, errorText, LoadingState } from "#ui/index.ts";
import { failureStatus } from "../api/errors.ts";
import type { SessionUser } from "../api/types.ts";
import { deriveSignInKeys } from "../crypto/accountKeys.ts";
import { setEncryptionKey } from "../crypto/contentKey.ts";
import { type Bytes, fromBase64, randomBytes } from "../crypto/encoding.ts";
import { authStore } from "../stores/auth.ts";
import { fetchAccountSalt } from "./accountSalt.ts";
import { followEncryptionMode } from "./encryptionMode.ts";
import { ForgottenPassphrase } from "./ForgottenPassphrase.tsx";
import { isAccountPassword, isPrivateModeKey } from "./keyChecks.ts";
import { saveLocalVault, saveVaultEmail, type VaultContent } from "./localVault.ts";
import { PassphraseName } from "./PassphraseName.tsx";
import { hasOwnPassphrase } from "./privateMode.ts";
import { SecretForm } from "./SecretForm.tsx";
import { listVendorRecords, opensStoredVendorKeys } from "./vendorKeySync.ts";

/**
 * Counted in decoded bytes: a salt of 7 is refused, one of 8 is taken.
 */
const SHORTEST_SALT = 8;

/**
 * Decides where the salt comes from, how the typed secret is proven and which texts are shown.
 */
type Account = "password" | "no-password" | "own-passphrase";

/**
 * Has one entry more than `Account`: "known-passphrase" is a "no-password" account that has
 * already saved vendor keys, and `VaultKeyForm` picks it.
 */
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
  /** Without a password, once vendor keys are saved: after a new sign-in, and in each further browser. */
  "known-passphrase": {
    paragraphs: [
      "Enter the vault passphrase that you chose when you saved your first vendor key. It is the same in all browsers, and not your Google or GitHub password.",
    ],
    label: "Vault passphrase",
    placeholder: "Your vault passphrase",
    submit: "Unlock",
    failure: "Could not open your encrypted vault. Please try again.",
  },
  password: {
    paragraphs: [
      "Enter your password to initialize encryption on this browser. Your vendor keys will be encrypted here — we only store ciphertext.",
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
    submit: "Unlock",
    failure: "Could not create your encrypted vault. Please try again.",
  },
} as const;

/** The switch to Shared mode waits for the new key. */
const LEAVING_TEXTS = {
  title: "Finish the switch to Shared mode",
  paragraphs: {
    password: [
      "Enter your account's password to finish the switch. Your vendor keys are then encrypted with it.",
    ],
    "no-password": [
      "Choose a vault passphrase to finish the switch. Your vendor keys are then encrypted with it.",
    ],
    "own-passphrase": TEXTS["own-passphrase"].paragraphs,
  },
  submit: "Finish the switch",
};

/**
 * The order matters: an account with its own passphrase may have a password as well, and the
 * passphrase wins. While Private mode is being left, that first case is skipped and the same
 * account becomes "password" or "no-password". An unknown user, or one whose `has_password` is not
 * exactly false, counts as "password".
 */
const kindOf = (user: SessionUser | null, leavingPrivateMode: boolean): Account =>
  user && !leavingPrivateMode && hasOwnPassphrase(user)
    ? "own-passphrase"
    : user?.has_password === false
      ? "no-password"
      : "password";

async function saltFor(account: Account, user: SessionUser | null, email: string): Promise<Bytes> {
  // The salt of Private mode's passphrase is part of the user's data, so nothing is fetched here.
  if (account === "own-passphrase") return fromBase64(user?.encryption_salt ?? "");
  const salt = await fetchAccountSalt(email);
  if (salt.length >= SHORTEST_SALT) return salt;
  // A made-up salt would be no help to an account with a password: the keys derived with it would
  // not match those that the service knows.
  if (account === "password") throw new Error("Account encryption is not configured");
  console.warn("OAuth account returned a short vault salt");
  // Without a password there is no such match to keep, so a new salt will do. It must be kept
  // beside the key, as the same passphrase gives another key with another salt.
  return randomBytes(16);
}

/** The typed secret is not the account's. The message says so. */
class WrongSecret extends Error {}

/** Nothing can prove the passphrase of an account without a password, but it opens none of the stored keys. */
class UnprovenSecret extends Error {}

export interface VaultKey extends VaultContent {
  /** Absent when a recovery code has brought the key: a spent code must open no vault. */
  secret?: string;
}

interface VaultKeyFormProps {
  email: string | undefined;
  /** Asks for the key that the account will have once Private mode is off. */
  leavingPrivateMode?: boolean;
  /**
   * Awaited by the form, so that a rejection is shown there as a failure.
   */
  onKey(key: VaultKey): unknown;
  onCancel(): void;
}

/** Asks for the account's secret and hands out the content key, once the secret is proven. Installs nothing. */
export function VaultKeyDialog(props: VaultKeyFormProps) {
  // Used for the title alone. `VaultKeyForm` looks the account up again before it asks for
  // anything.
  const user = authStore((state) => state.user);
  const isUnlocking = kindOf(user, props.leavingPrivateMode ?? false) === "own-passphrase";
  const title = props.leavingPrivateMode
    ? LEAVING_TEXTS.title
    : isUnlocking
      ? "Open your private conversations"
      : "Enable encrypted vendor keys";
  return (
    <Dialog open size="sm" title={title} onOpenChange={props.onCancel}>
      <VaultKeyForm {...props} />
    </Dialog>
  );
}

export interface VaultInitModalProps {
  open: boolean;
  email: string | undefined;
  onInitialized(content: VaultContent): void;
  onCancel(): void;
}

export function VaultInitModal({ open, email, onInitialized, onCancel }: VaultInitModalProps) {
  if (!open) return null;
  // The vault is written first: if that fails, no key is put into place and `onInitialized` isn't
  // called, so the form can be sent again. The user is read from the store at this moment, because
  // `VaultKeyForm` may have refreshed it since this was drawn.
  const install = async ({ secret, encKey, salt }: VaultKey) => {
    if (secret !== undefined) await saveLocalVault(secret, encKey, salt);
    // The sign-in page takes a vault with an address for one that the account's password opens.
    const { user } = authStore.getState();
    if (kindOf(user, false) === "password") saveVaultEmail(email ?? "");
    // Must come before `onInitialized`, whose receiver may want to encrypt at once.
    setEncryptionKey(encKey);
    onInitialized({ encKey, salt });
  };
  return <VaultKeyDialog email={email} onKey={install} onCancel={onCancel} />;
}

function VaultKeyForm({ email, leavingPrivateMode = false, onKey, onCancel }: VaultKeyFormProps) {
  // Null until the account has been looked up. The user is held as it was then, so that a later
  // change in the store doesn't swap the kind of account under someone who is typing.
  const [known, setKnown] = useState<{ user: SessionUser | null; hasPassphrase: boolean } | null>(null);
  // The last secret that opened none of the stored vendor keys; sending the same one again
  // confirms it.
  const [doubted, setDoubted] = useState<string | null>(null);

  useEffect(() => {
    if (!email) return;
    let mounted = true;
    const look = async () => {
      // Taken for another kind of account, this one would get the wrong key.
      await followEncryptionMode();
      const { user } = authStore.getState();
      // Whoever is asked to choose another passphrase loses the keys that lie under the first one.
      const saved = user?.has_password === false ? await listVendorRecords().catch(() => []) : [];
      // A record with an `earlier_salt` lies under a former secret and says nothing about the
      // present passphrase. Two records of which one has no `earlier_salt` give true; if both have
      // one, or there are none, it is false.
      if (mounted) setKnown({ user, hasPassphrase: saved.some(({ earlier_salt }) => !earlier_salt) });
    };
    void look();
    return () => {
      mounted = false;
    };
  }, [email]);

  if (!known || !email) return <LoadingState label="Checking account…" />;
  const account = kindOf(known.user, leavingPrivateMode);
  // During the switch to Shared mode a passphrase is chosen anew even when vendor keys are already
  // saved.
  const isNew = account === "no-password" && (leavingPrivateMode || !known.hasPassphrase);
  // Later entries win: the switch replaces the paragraphs and the button's text, while label,
  // placeholder and failure stay those of the account. For "no-password" the label is still "Vault
  // passphrase", but the button says "Finish the switch".
  const texts = {
    ...TEXTS[account === "no-password" && !isNew ? "known-passphrase" : account],
    ...(leavingPrivateMode && {
      paragraphs: LEAVING_TEXTS.paragraphs[account],
      submit: LEAVING_TEXTS.submit,
    }),
  };

  const submit = async (secret: string) => {
    const { encKey, authKeyHex, salt } = await deriveSignInKeys(
      secret,
      await saltFor(account, known.user, email),
    );
    // Proven by the authentication key, not by the content key. Throwing here keeps a key made
    // from a mistyped password from ever reaching `onKey`.
    if (account === "password" && !(await isAccountPassword(authKeyHex)))
      throw new WrongSecret("That is not your account's password.");
    if (account === "own-passphrase" && !(await isPrivateModeKey(encKey)))
      throw new WrongSecret("That is not the passphrase that you chose for Private mode.");
    // Also true for "known-passphrase", where the passphrase is not new but has to be tried on the
    // stored keys. In a switch the test is left out, since those keys are to be encrypted anew.
    const isNewPassphrase = account === "no-password" && !leavingPrivateMode;
    // The first try with "abc" that opens nothing is refused and remembered. Sending "abc" again
    // skips the test and goes through; "abd" is tested like a first try.
    if (isNewPassphrase && doubted !== secret && !(await opensStoredVendorKeys(encKey))) {
      setDoubted(secret);
      throw new UnprovenSecret();
    }
    await onKey({ secret, encKey, salt });
  };

  const form = (
    <SecretForm
      key={account}
      label={texts.label}
      placeholder={texts.placeholder}
      autoComplete={isNew ? "new-password" : "current-password"}
      submitLabel={doubted === null ? texts.submit : "Use it anyway"}
      busyLabel="Initializing…"
      submit={submit}
      explain={(failure) => {
        // These two carry a message meant for the user: a wrong secret, and a refusal for too many
        // requests (status 429).
        if (failure instanceof WrongSecret || failureStatus(failure) === 429) return errorText(failure);
        if (failure instanceof UnprovenSecret) {
          return "This does not open the vendor keys you saved earlier. Check what you typed, or use it anyway and enter those keys again.";
        }
        // The user gets a general text, so the cause is kept in the console.
        console.error("Vault initialization failed", failure);
        return texts.failure;
      }}
      onCancel={onCancel}
    >
      {texts.paragraphs.map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      {account === "own-passphrase" && <PassphraseName />}
    </SecretForm>
  );
  const ownSalt = known.user?.encryption_salt;
  // Recovery codes belong to Private mode's passphrase; other accounts get the plain form.
  if (account !== "own-passphrase" || !ownSalt) return form;
  // A key from a code is handed on without `secret`, which makes `install` skip the local vault.
  // Giving Private mode up closes the dialog through `onCancel`, as no key is left to ask for.
  return (
    <ForgottenPassphrase
      salt={ownSalt}
      onKey={(encKey) => onKey({ encKey, salt: fromBase64(ownSalt) })}
      onLeft={leavingPrivateMode ? undefined : onCancel}
    >
      {form}
    </ForgottenPassphrase>
  );
}
