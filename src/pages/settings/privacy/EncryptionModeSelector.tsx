/** Shows the account's encryption mode. Choosing the other one only opens the dialog that switches. */
import { useState } from "react";
import { ChoiceList, useAction } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { hasStoredSecrets } from "../../../lib/vault/storedSecrets.ts";
import { useContentKey } from "../../../lib/vault/useContentKey.tsx";
import { ErrorLine } from "../parts/index.ts";
import { EarlierPassphrases } from "./EarlierPassphrases.tsx";
import { EnablePrivateModeDialog } from "./EnablePrivateModeDialog.tsx";
import { SwitchToSharedDialog } from "./SwitchToSharedDialog.tsx";

/**
 * With "as const" the two values stay literal types, so Mode below is derived from this list and
 * cannot drift from it.
 */
const MODES = [
  {
    value: "shared",
    title: "Shared (recommended)",
    note: "Conversations are readable by Corvane for smarter responses.",
  },
  {
    value: "private",
    title: "Private (end-to-end encrypted)",
    note: "Conversations are encrypted on this device. Context injection and token savings will be reduced. If you forget the passphrase, only a recovery code opens your private conversations.",
  },
] as const;

type Mode = (typeof MODES)[number]["value"];

export function EncryptionModeSelector() {
  // Until a user is loaded the account counts as "shared".
  const mode = authStore((state) => state.user?.encryption_mode ?? "shared");
  const [target, setTarget] = useState<Mode | null>(null);
  // The second value must be rendered below: ensureContentKey is awaited while those dialogs ask
  // for the key.
  const [ensureContentKey, vaultDialogs] = useContentKey();
  const { error, run } = useAction();

  const openDialog = async (wanted: Mode) => {
    // The mode may have changed on another device since this page was drawn, so it is brought up
    // to date before it is compared. If the account turns out to be in the wanted mode already,
    // there is nothing left to switch and no dialog opens.
    await followEncryptionMode();
    if (authStore.getState().user?.encryption_mode === wanted) return;
    // What lies under the present key can only be carried over with it.
    const needsKey = wanted === "shared" || (await hasStoredSecrets());
    // Going to "private" with no stored secrets skips the key and opens the dialog at once.
    // Otherwise a missing key leaves target null, so whoever gives up at the passphrase stays in
    // the present mode.
    if (!needsKey || (await ensureContentKey())) setTarget(wanted);
  };

  return (
    <div>
      <p className="note">
        Controls how your conversations are stored and whether the context engine can read them.
      </p>
      <ChoiceList
        label="Encryption mode"
        value={mode}
        options={MODES}
        onPick={(wanted) => wanted !== mode && run(() => openDialog(wanted))}
      />
      <ErrorLine text={error} />
      <EarlierPassphrases />
      {vaultDialogs}
      {target === "private" && <EnablePrivateModeDialog onClose={() => setTarget(null)} />}
      {target === "shared" && <SwitchToSharedDialog onClose={() => setTarget(null)} />}
    </div>
  );
}
