/** Asks for Private mode's passphrase, switches the account, and shows the recovery codes once. */
import { useState } from "react";
import { Button, Checkbox, CopyButton, Dialog, Notice, TextField, useAction } from "#ui/index.ts";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { PassphraseName } from "../../../lib/vault/PassphraseName.tsx";
import { ErrorLine } from "../parts/index.ts";
import { CODES_SHOWN_ONCE } from "../parts/texts.ts";
import { type EnabledPrivateMode, enablePrivateMode } from "./enablePrivateMode.ts";

/**
 * Takes the user through two dialogs in turn. The first checks the passphrase and its repetition
 * and then switches the account; its result, with the recovery codes, is held in state and
 * replaces the form with the second dialog. That one can't be dismissed and lets the user finish
 * only after confirming that the codes are kept. Leaving is guarded while the switch runs and
 * again until that confirmation, because the codes exist here only in this component's state.
 */
const SHORTEST_PASSPHRASE = 12;

function RecoveryCodesDialog({ codes, vaultSaved, onDone }: EnabledPrivateMode & { onDone(): void }) {
  // Unlocks Done and lifts the guard against leaving; unticking the box brings both back.
  const [kept, setKept] = useState(false);
  // Takes over from the guard of the first dialog, which ends as soon as the switch is no longer
  // busy.
  useUnsavedChanges(!kept, CODES_SHOWN_ONCE);
  return (
    <Dialog
      open
      size="md"
      dismissible={false}
      title="Save your recovery codes"
      description="They are the only way to recover your encrypted data if you forget your passphrase. Each code works once, and they will not be shown again."
      onOpenChange={onDone}
      foot={
        <Button variant="primary" disabled={!kept} onClick={onDone}>
          Done
        </Button>
      }
    >
      <div className="stack">
        <ol className="recovery-codes" aria-label="Recovery codes">
          {codes.map((code) => (
            <li key={code}>{code}</li>
          ))}
        </ol>
        <div>
          <CopyButton label="Copy to clipboard" text={codes.join("\n")} />
        </div>
        <Notice kind="warning">
          Without the passphrase and without a code, nobody can recover your private conversations, including
          us. This is by design.
        </Notice>
        {!vaultSaved && (
          <ErrorLine text="Private mode is on, but this browser could not store its vault. It may ask for your passphrase again." />
        )}
        <Checkbox checked={kept} onChange={(event) => setKept(event.target.checked)}>
          I've saved my recovery codes
        </Checkbox>
      </div>
    </Dialog>
  );
}

export function EnablePrivateModeDialog({ onClose }: { onClose(): void }) {
  const [passphrase, setPassphrase] = useState("");
  const [confirmation, setConfirmation] = useState("");
  // Set only by a successful switch. Unmounting the component loses it, and the codes with it.
  const [enabled, setEnabled] = useState<EnabledPrivateMode>();
  const { busy, error, setError, run } = useAction();
  // The account may have switched already, and nobody would ever see the codes.
  useUnsavedChanges(busy, CODES_SHOWN_ONCE);

  // Checks the length before the repetition, so a passphrase of 11 characters reports only its
  // length, even if the two fields differ as well. Neither check reaches the service. Both fields
  // keep their text after a refusal, so the user can correct them.
  const submit = () => {
    // `length` counts UTF-16 units, so an emoji outside the basic plane counts as two or more of
    // the 12.
    if (passphrase.length < SHORTEST_PASSPHRASE)
      return setError(`Passphrase must be at least ${SHORTEST_PASSPHRASE} characters`);
    if (confirmation !== passphrase) return setError("Passphrases do not match");
    // `setEnabled` runs only once the switch has resolved. If it rejects, `enabled` stays
    // undefined and the form remains, with the error above its buttons.
    return run(async () => setEnabled(await enablePrivateMode(passphrase)), "Failed to enable private mode");
  };

  // Must come after all the hooks above, since React needs the same hooks in the same order on
  // each render.
  if (enabled) return <RecoveryCodesDialog {...enabled} onDone={onClose} />;
  const masked = {
    type: "password",
    autoComplete: "new-password",
    placeholder: "12+ characters",
    required: true,
  };
  return (
    <Dialog
      open
      size="sm"
      dismissible={!busy}
      title="Switch to Private mode"
      description="Choose a passphrase to encrypt your conversations on this device. This passphrase is separate from your account's password and never leaves your device."
      onOpenChange={onClose}
    >
      <form className="stack" onSubmit={onSubmit(submit)}>
        <p className="note">
          Conversations saved before now stay readable by Corvane. Vendor keys that the service keeps for
          routines and other programs are deleted there. You can leave them again under Settings, Models and
          connections.
        </p>
        <PassphraseName />
        <TextField
          {...masked}
          label="Passphrase"
          value={passphrase}
          onChange={(event) => setPassphrase(event.target.value)}
        />
        <TextField
          {...masked}
          label="Confirm passphrase"
          value={confirmation}
          onChange={(event) => setConfirmation(event.target.value)}
        />
        <ErrorLine text={error} />
        <div className="dialog__foot">
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" busy={busy && "Setting up..."}>
            Enable Private mode
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
