/** Says how many conversations of an export are still encrypted, and asks for the passphrase that opens them. */
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Button, Dialog, errorText, Notice } from "#ui/index.ts";
import { deriveSignInKeys } from "../../../lib/crypto/accountKeys.ts";
import { type Bytes, fromBase64 } from "../../../lib/crypto/encoding.ts";
import { SecretForm } from "../../../lib/vault/SecretForm.tsx";
import type { SealedConversations } from "./sealedConversations.ts";

/**
 * The key comes from the passphrase and the export's salt together, so without a salt no button is
 * offered and the notice only tells the count. On submitting, the salt is decoded, the keys are
 * derived, and only encKey is handed to onKey. A rejection there reaches the form, which words it
 * with errorText.
 */
export function SealedNotice({
  sealed: { salt, items },
  onKey,
}: {
  /**
   * One salt stands for all its items, so one passphrase is asked for the whole group.
   */
  sealed: SealedConversations;
  /** Fails for a key that opens none of them. */
  onKey(key: Bytes): Promise<void>;
}) {
  const [asking, setAsking] = useState(false);
  // Ignores the value that the dialog passes, so any change it reports closes it. Opening happens
  // through the button alone.
  const close = () => setAsking(false);
  const are = items.length === 1 ? "is" : "are";
  return (
    <>
      <Notice
        kind="warning"
        action={salt && <Button onClick={() => setAsking(true)}>Enter the passphrase</Button>}
      >
        {pluralize(items.length, "conversation")} in this export {are} end-to-end encrypted, and {are} left
        out until you enter the passphrase of that time.
      </Notice>
      <Dialog
        open={asking}
        size="sm"
        title="Open the encrypted conversations"
        description="Enter the passphrase that the account had when the export was made. It never leaves this browser. The conversations are then saved like your others."
        onOpenChange={close}
      >
        <SecretForm
          label="Passphrase"
          placeholder="The passphrase of that time"
          submitLabel="Open them"
          busyLabel="Opening…"
          explain={errorText}
          onCancel={close}
          submit={async (passphrase) => onKey((await deriveSignInKeys(passphrase, fromBase64(salt))).encKey)}
        />
      </Dialog>
    </>
  );
}
