/** Asks before Private mode is switched off, and shows how far the conversations are decrypted. */
import { useEffect, useRef, useState } from "react";
import { Button, Dialog, LinkButton, Meter, useAction } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { LeavePrivateMode } from "../../../lib/vault/ForgottenPassphrase.tsx";
import { hasStoredSecrets } from "../../../lib/vault/storedSecrets.ts";
import { type VaultKey, VaultKeyDialog } from "../../../lib/vault/VaultInitModal.tsx";
import { ErrorLine } from "../parts/index.ts";
import { type Progress, switchToShared } from "./switchToShared.ts";

/**
 * Shows one of three views: the request for a key, the way to leave conversations encrypted, or
 * the question itself. The component stays mounted while the views change, so a start that is
 * waiting for a key goes on afterwards.
 */
export function SwitchToSharedDialog({ onClose }: { onClose(): void }) {
  const email = authStore((state) => state.user?.email);
  const [progress, setProgress] = useState<Progress>();
  // Holds the resolver of the promise that start is waiting for. It is wrapped in an object
  // because React would call a bare function given to the setter.
  const [keyRequest, setKeyRequest] = useState<{ settle(key?: VaultKey): void }>();
  const [keepsEncrypted, setKeepsEncrypted] = useState(false);
  const { busy, error, run } = useAction();
  const [isStopping, setStopping] = useState(false);
  // A ref, so that cancel and the cleanup below reach the controller of the current run without a
  // new render.
  const underway = useRef<AbortController>(undefined);
  // Whoever leaves the page could stop it no more.
  useEffect(() => () => underway.current?.abort(), []);

  // Opens the key dialog by storing the resolver and waits for it. Cancelling settles with
  // undefined instead of rejecting, and either way the request is cleared, which brings the
  // question back.
  const askForSharedKey = () =>
    new Promise<VaultKey | undefined>((settle) => setKeyRequest({ settle })).finally(() =>
      setKeyRequest(undefined),
    );

  const start = async () => {
    // A second try must not begin with the meter of the failed one.
    setProgress(undefined);
    // What lies under the content key moves to the new one in the same step as the mode, so that key is asked for first.
    const hasSecrets = await hasStoredSecrets();
    const sharedKey = hasSecrets ? await askForSharedKey() : undefined;
    // Giving up on the key is no error: nothing has been switched, and the question stays open.
    if (hasSecrets && !sharedKey) return;
    // An aborted controller stays aborted, so each run needs its own.
    const stop = new AbortController();
    underway.current = stop;
    // A rejection after cancelling is what was asked for and goes no further. Any other failure
    // reaches run, which shows it and keeps the dialog open.
    await switchToShared(sharedKey, setProgress, stop.signal).catch((failure: unknown) => {
      if (!stop.signal.aborted) throw failure;
    });
    onClose();
  };
  // Stops the run but leaves the dialog open: start closes it once switchToShared has settled, so
  // the user sees "Encrypting again..." until then.
  const cancel = () => {
    setStopping(true);
    underway.current?.abort();
  };

  if (keyRequest)
    return (
      <VaultKeyDialog
        email={email}
        leavingPrivateMode
        onKey={keyRequest.settle}
        onCancel={() => keyRequest.settle()}
      />
    );
  if (keepsEncrypted)
    return (
      <Dialog open size="sm" title="Choose a new passphrase" onOpenChange={onClose}>
        <LeavePrivateMode onLeft={onClose} onBack={() => setKeepsEncrypted(false)} />
      </Dialog>
    );
  // While the switch runs the dialog can't be dismissed, and Cancel aborts instead of closing.
  // Cancel is disabled from the start of the run until the first progress report.
  return (
    <Dialog
      open
      size="sm"
      dismissible={!busy}
      title="Switch to Shared mode?"
      description="Context engine features will be restored. Continue?"
      onOpenChange={onClose}
      foot={
        <>
          <Button
            busy={isStopping && "Encrypting again..."}
            disabled={busy && !progress}
            onClick={busy ? cancel : onClose}
          >
            Cancel
          </Button>
          <Button
            variant="primary"
            busy={busy && "Switching..."}
            onClick={() => run(start, "Failed to switch to Shared mode")}
          >
            Switch to Shared
          </Button>
        </>
      }
    >
      {!busy && (
        <p className="note">
          Corvane can then read the conversations that you have now, also after you switch back. If you only
          want a new passphrase,{" "}
          <LinkButton onClick={() => setKeepsEncrypted(true)}>leave them encrypted</LinkButton>, switch to
          Private mode with the new one, and then open them with the old one.
        </p>
      )}
      {progress && (
        <Meter
          label="Migrating conversations"
          start="Migrating conversations"
          end={`${progress.done} / ${progress.total}`}
          value={progress.done}
          max={progress.total}
        />
      )}
      <ErrorLine text={error} />
    </Dialog>
  );
}
