/** Under a question for Private mode's passphrase: the ways on for who has forgotten it. */
import { type ReactNode, useState } from "react";
import type { encryptionApi } from "#common/api/settings/encryption.ts";
import { Button, errorText, LinkButton, Notice, useAction } from "#ui/index.ts";
import { clientFor } from "../api/clientFor.ts";
import { failureText } from "../api/errors.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { switchEncryptionMode } from "./encryptionMode.ts";
import { recoverContentKey } from "./recoveryCodes.ts";
import { SecretForm } from "./SecretForm.tsx";

const call = clientFor<typeof encryptionApi>();

/** Asks for one of the codes that were shown when the passphrase was chosen. */
export function RecoveryCodeForm({
  salt,
  onKey,
  onBack,
  children,
}: {
  /**
   * The salt of the passphrase that the codes belong to, still in its text form.
   * `recoverContentKey` takes it together with the typed code.
   */
  salt: string;
  /**
   * Gets the recovered key and is awaited within the form's submit, so a rejection here shows up
   * as the form's error, just as a wrong code does.
   */
  onKey(contentKey: Bytes): unknown;
  onBack(): void;
  children?: ReactNode;
}) {
  return (
    <SecretForm
      label="Recovery code"
      placeholder="xxxxx-xxxxx-xxxxx-xxxxx"
      autoComplete="off"
      submitLabel="Use code"
      busyLabel="Unlocking…"
      cancelLabel="Back"
      submit={async (code) => void (await onKey(await recoverContentKey(code, salt)))}
      explain={errorText}
      onCancel={onBack}
    >
      <p>Enter one of the codes that you saved when you chose the passphrase. Each works once.</p>
      {children}
    </SecretForm>
  );
}

/** Gives the passphrase up. The conversations under it can still be opened later, with it or with a recovery code. */
export function LeavePrivateMode({ onLeft, onBack }: { onLeft(): void; onBack(): void }) {
  const { busy, error, run } = useAction((failure) => failureText(failure, "Failed to switch mode"));
  // Rejections are left to `run`, which turns them into `error`; the question then stays open with
  // its two buttons.
  const leave = async () => {
    // The first null is the salt of Shared mode, the second says that there is no new key to move
    // to, so this browser ends up without a content key. The request goes in as a function because
    // `switchEncryptionMode` has to send it under its lock.
    await switchEncryptionMode(null, null, () => call("POST /v1/user/encryption/disable"));
    // Reached once the switch has gone through. After a failure the caller must not believe that
    // Private mode is off.
    onLeft();
  };
  return (
    <div className="stack" role="alertdialog" aria-label="Confirm switch to Shared mode">
      <Notice kind="warning">
        Switch to Shared mode? Conversations already saved with end-to-end encryption stay unreadable until
        you enter their passphrase or one of its recovery codes. Your saved vendor keys come back with them,
        or when you enter those keys again.
      </Notice>
      {error && (
        <Notice kind="error" role="alert">
          {error}
        </Notice>
      )}
      <Button variant="danger" busy={busy && "Switching…"} onClick={() => run(leave)}>
        Switch and leave old chats unreadable
      </Button>
      <Button autoFocus disabled={busy} onClick={onBack}>
        Keep Private mode
      </Button>
    </div>
  );
}

export function ForgottenPassphrase({
  salt,
  onKey,
  onLeft,
  children,
}: {
  salt: string;
  onKey(contentKey: Bytes): unknown;
  /** Without it there is no Private mode to give up here. */
  onLeft?: (() => void) | undefined;
  /** The form for the passphrase. */
  children: ReactNode;
}) {
  // One way is drawn at a time, in place of the others. Leaving "passphrase" unmounts the form in
  // `children`, so what was typed there is gone when `goBack` returns to it.
  const [way, setWay] = useState<"passphrase" | "code" | "leave">("passphrase");
  const goBack = () => setWay("passphrase");
  // The code leads to the same `onKey` as the caller's own form may use, but without a typed
  // secret. The note about a new passphrase is added where Private mode can be given up from here.
  if (way === "code")
    return (
      <RecoveryCodeForm salt={salt} onKey={onKey} onBack={goBack}>
        {onLeft && (
          <p className="note">
            To choose a new passphrase afterwards, choose Shared under Encryption mode in the privacy
            settings, and there to leave your conversations encrypted.
          </p>
        )}
      </RecoveryCodeForm>
    );
  // Checks `onLeft` again because a caller may take it away while the question is open; the
  // passphrase form is then drawn instead.
  if (way === "leave" && onLeft) return <LeavePrivateMode onLeft={onLeft} onBack={goBack} />;
  return (
    <div className="stack">
      {children}
      <p className="note">
        Forgotten it? <LinkButton onClick={() => setWay("code")}>Use a recovery code</LinkButton>
        {onLeft && (
          <>
            {" or "}
            <LinkButton onClick={() => setWay("leave")}>switch to Shared mode</LinkButton>
          </>
        )}
      </p>
    </div>
  );
}
