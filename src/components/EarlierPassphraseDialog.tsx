/** Opens the conversations and vendor keys that stayed encrypted when their owner gave a passphrase up. */
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Button, Dialog, errorText, Meter, Notice, useAction, useLoad } from "#ui/index.ts";
import { deriveSignInKeys } from "../lib/crypto/accountKeys.ts";
import { keepEarlierKey, readEarlierKey } from "../lib/crypto/deviceKeyStore.ts";
import { type Bytes, fromBase64 } from "../lib/crypto/encoding.ts";
import { openEarlierChats } from "../lib/history/earlierChats.ts";
import { authStore } from "../lib/stores/auth.ts";
import { notifyToast } from "../lib/toastBus.ts";
import { ForgottenPassphrase } from "../lib/vault/ForgottenPassphrase.tsx";
import { PassphraseName } from "../lib/vault/PassphraseName.tsx";
import { nameSecret } from "../lib/vault/privateMode.ts";
import { SecretForm } from "../lib/vault/SecretForm.tsx";
import { useContentKey } from "../lib/vault/useContentKey.tsx";
import { hasVendorKeysUnder } from "../lib/vault/vendorKeySync.ts";

/**
 * Gets hold of the key of an earlier passphrase and opens with it what is still encrypted under
 * that key. The key comes from one of three places: this browser's store, the recovery path, or a
 * typed passphrase from which it is derived. All three end in the same function, which first makes
 * sure of the present content key if vendor keys must move, then opens the conversations and
 * reports progress. An abort controller, replaced at each cancel, ties these steps to the present
 * try.
 */
export interface EarlierPassphraseDialogProps {
  /** Of the passphrase. */
  salt: string;
  /** What the user wants to have back. The rest comes along. */
  wanted?: "private conversations" | "vendor keys";
  onOpened(): void;
  onCancel(): void;
}

export function EarlierPassphraseDialog({
  salt,
  wanted = "private conversations",
  onOpened,
  onCancel,
}: EarlierPassphraseDialogProps) {
  // The second value is rendered beside the dialog at the end, not inside it, and has to stay
  // mounted while a content key is being asked for.
  const [ensureContentKey, vaultDialogs] = useContentKey();
  // With no user loaded this is true as well, so the warning is shown rather than left out.
  const isShared = authStore((state) => state.user?.encryption_mode !== "private");
  const secret = authStore(({ user }) => nameSecret(user));
  /** Opened already, perhaps by a recovery code that is spent now. */
  const [earlierKey, setEarlierKey] = useState<Bytes>();
  // Undefined until the first report, which keeps the meter away. After 3 of 12 it reads "3 / 12".
  const [progress, setProgress] = useState<{ done: number; total: number }>();
  // This error belongs to the two buttons below that call run. The passphrase form explains its
  // failures itself.
  const { busy, error, run } = useAction();
  const { data: keptKey } = useLoad(() => readEarlierKey(salt), { key: salt });
  /** Of the present try. "Cancel" also holds for a key that is still being derived. */
  const [stop, setStop] = useState(() => new AbortController());
  const cancel = () => {
    // Abort comes first, so that work in flight sees it. The fresh controller is for the next try,
    // which would otherwise stop at its first check if the component stays mounted.
    stop.abort();
    setStop(new AbortController());
    onCancel();
  };

  // May run twice for one key: when the content key is not granted, the key is kept in state, the
  // forms give way to a single button, and that button calls this again.
  const open = async (key: Bytes) => {
    // Deriving or storing the key may have outlasted a cancel. The signal is the one of the render
    // in which the try began, so a later try does not revive this one.
    if (stop.signal.aborted) return;
    // The vendor keys move along, to a content key that this browser may lack. Nothing asks for the passphrase later.
    const hasVendorKeys = await hasVendorKeysUnder(key);
    if (hasVendorKeys && !(await ensureContentKey())) return setEarlierKey(key);
    const opened = await openEarlierChats(salt, key, setProgress, stop.signal);
    // The call can return after an abort with part of the work done. Since onCancel has already
    // run, onOpened must not follow, and a toast tells what was opened.
    if (stop.signal.aborted) {
      if (opened > 0)
        notifyToast(`Stopped. ${pluralize(opened, "conversation")} had been opened by then.`, "info");
      return;
    }
    // A wrong passphrase still derives a key, so the mistake shows only in the key opening
    // nothing. Finding vendor keys under it proves it right even when no conversation was opened.
    if (opened === 0 && !hasVendorKeys) throw new Error("That is not the earlier passphrase.");
    onOpened();
  };
  return (
    <>
      <Dialog
        open
        size="sm"
        title={`Open your earlier ${wanted}`}
        description={`They are encrypted under a passphrase that you have given up since. Once open, they are saved like your other ${wanted.split(" ").at(-1)}.`}
        onOpenChange={cancel}
      >
        {isShared && (
          <Notice kind="warning">
            All conversations under that passphrase are opened, and Corvane can then read them. To keep them
            end-to-end encrypted, switch to Private mode first, under Privacy.
          </Notice>
        )}
        {keptKey && !earlierKey && (
          <Notice
            action={
              <Button busy={busy && "Opening…"} onClick={() => run(() => open(keptKey))}>
                Open without it
              </Button>
            }
          >
            This browser still has the key of that passphrase.
            {error && <span role="alert"> {error}</span>}
          </Notice>
        )}
        {progress && (
          <Meter
            label="Opening conversations"
            start="Opening conversations"
            end={`${progress.done} / ${progress.total}`}
            value={progress.done}
            max={progress.total}
          />
        )}
        {earlierKey ? (
          <div className="stack">
            <p>
              Your saved vendor keys are under it, too. To keep them, enter your present {secret} as well.
            </p>
            {error && <p role="alert">{error}</p>}
            <div className="dialog__foot">
              <Button onClick={cancel}>Cancel</Button>
              <Button variant="primary" busy={busy && "Opening…"} onClick={() => run(() => open(earlierKey))}>
                Enter {secret}
              </Button>
            </div>
          </div>
        ) : (
          <ForgottenPassphrase
            salt={salt}
            onKey={async (key) => {
              // The code is spent now, and "Cancel" may come before all are open.
              await keepEarlierKey(salt, key).catch(() => {});
              // Storing the key is awaited first, but its failure is swallowed, so the opening
              // goes ahead either way.
              await open(key);
            }}
          >
            <SecretForm
              label="Earlier passphrase"
              placeholder="Your passphrase of that time"
              submitLabel="Open them"
              busyLabel="Opening…"
              explain={errorText}
              onCancel={cancel}
              submit={async (passphrase) =>
                open((await deriveSignInKeys(passphrase, fromBase64(salt))).encKey)
              }
            >
              <PassphraseName of="Earlier passphrase" />
            </SecretForm>
          </ForgottenPassphrase>
        )}
      </Dialog>
      {vaultDialogs}
    </>
  );
}
