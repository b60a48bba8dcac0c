/** Creates a vault for a team. */
import { type FormEvent, useState } from "react";
import { AlertLine, Button, StatusLine, TextField, useAction } from "#ui/index.ts";
import { vaultBridge } from "../../lib/bridge/index.ts";
import { useKept } from "../../lib/useKept.ts";

/**
 * Window event that ties this form to the container list: the list listens for this name and loads
 * again, so both sides must use this constant.
 */
export const VAULTS_CHANGED = "corvane:vaults-changed";

export function TeamVaultForm() {
  const [name, setName] = useKept<string>("new team vault", "");
  const [notice, setNotice] = useState("");
  const { busy, error, run } = useAction();

  const create = (event: FormEvent) => {
    event.preventDefault();
    const chosen = name.trim();
    // A name of spaces only is empty after trimming and never reaches the bridge.
    if (!chosen) return;
    setNotice("");
    void run(async () => {
      // A rejected creation skips all steps below, so the typed name stays and no list reloads.
      // `name` is the text at the time of submitting: the field is emptied only if it still holds
      // exactly that.
      await vaultBridge.createTeamVault(chosen);
      // What was typed meanwhile stays.
      setName((now) => (now === name ? "" : now));
      setNotice("Team vault created. Inviting people to it is not possible yet.");
      // Sent only after the vault exists, so that a reload started by it can find the new one.
      window.dispatchEvent(new Event(VAULTS_CHANGED));
    });
  };

  return (
    <form className="stack vault-form" aria-label="Create team vault" onSubmit={create}>
      <TextField
        label="Create a team vault"
        placeholder="Team name"
        maxLength={80}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      {error && <AlertLine>{error}</AlertLine>}
      {notice && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
      <div>
        <Button type="submit" busy={busy && "Creating…"} disabled={!name.trim()}>
          Create team vault
        </Button>
      </div>
    </form>
  );
}
