/** The conversations that are under an earlier passphrase, and the way to open them. */
import { useState } from "react";
import { Button, Notice, useLoad } from "#ui/index.ts";
import { EarlierPassphraseDialog } from "../../../components/EarlierPassphraseDialog.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { loadEarlierPassphrases } from "../api.ts";

/**
 * Shows one warning for each earlier passphrase that still has conversations under it, as the
 * service lists them. The button stores that passphrase's salt, which both opens the dialog and
 * tells it which passphrase to ask for. After a successful opening the dialog closes and the list
 * is loaded again.
 */
export function EarlierPassphrases() {
  const presentSalt = authStore((state) => state.user?.encryption_salt);
  // The account's present salt is the key, which ties the list to the passphrase in force. While
  // loading, or after a failure, the list is empty and nothing is shown.
  const { data: passphrases = [], reload } = useLoad(loadEarlierPassphrases, { key: presentSalt });
  const [salt, setSalt] = useState<string>();
  const close = () => setSalt(undefined);

  return (
    <>
      {passphrases.map((earlier) => (
        <Notice
          key={earlier.salt}
          kind="warning"
          action={<Button onClick={() => setSalt(earlier.salt)}>Open with that passphrase</Button>}
        >
          {earlier.conversations === 1 ? "1 conversation is" : `${earlier.conversations} conversations are`}{" "}
          still encrypted under an earlier passphrase.
        </Notice>
      ))}
      {salt && (
        <EarlierPassphraseDialog
          salt={salt}
          onCancel={close}
          onOpened={() => {
            // Closing first takes the dialog away without waiting for the new list.
            close();
            void reload();
          }}
        />
      )}
    </>
  );
}
