/** Keeps a picked file or folder in step with the user's own devices. No directory leads to those of others yet. */
import { type FormEvent, useState } from "react";
import { AlertLine, Button, Checkbox, useAction } from "#ui/index.ts";
import { sharesBridge } from "../../lib/bridge/index.ts";
import { OWN_DEVICES_HANDLE } from "./shareTexts.ts";

/**
 * A path is picked through the bridge, then submitted as a share with the user's own devices, and
 * `onCreated` tells the caller once that has succeeded. Picking and creating are separate actions
 * with their own busy and error state, but they share one error line. The checkbox is not part of
 * the request: it changes the note and, when cleared, disables the submit button, as does a
 * missing path.
 */
export function NewShareForm({ onCreated, onCancel }: { onCreated(): void; onCancel(): void }) {
  const [path, setPath] = useState("");
  const [folderSync, setFolderSync] = useState(true);
  const picking = useAction();
  const creating = useAction();
  // A picking error comes first and would hide one from creating, which is why each action clears
  // the other's error before it starts.
  const error = picking.error || creating.error;

  const pick = (sourceType: "file" | "folder") => {
    creating.clearError();
    void picking.run(async () => {
      const picked = await sharesBridge.choosePath(sourceType);
      // Closing the picker without a choice keeps the path that was picked before.
      if (!picked.canceled && picked.path) setPath(picked.path);
    });
  };

  const create = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    picking.clearError();
    void creating.run(async () => {
      await sharesBridge.createShare({ path, withHandle: OWN_DEVICES_HANDLE, readOnly: false });
      // Reached only when the share was created; after a failure the form stays, with its path,
      // for another try.
      onCreated();
    });
  };

  return (
    <form className="new-share" aria-label="New share" onSubmit={create}>
      <div className="row">
        <Button small onClick={() => pick("folder")}>
          Choose a folder
        </Button>
        <Button small onClick={() => pick("file")}>
          Choose a file
        </Button>
        <span className="new-share__path">{path || "Nothing chosen yet"}</span>
      </div>
      <Checkbox checked={folderSync} onChange={(event) => setFolderSync(event.target.checked)}>
        Keep this in sync with my other devices (folder sync)
      </Checkbox>
      <p className="note">
        {folderSync
          ? "While this device is connected, a change, a new file or a deletion on one of them reaches the others. What one deletes goes to the others' trash, and where two have changed one file, both versions stay."
          : "Sharing with other people is not possible yet."}
      </p>
      {error && <AlertLine>{error}</AlertLine>}
      <div className="row">
        <Button
          type="submit"
          variant="send"
          busy={creating.busy && "Creating…"}
          disabled={!path || !folderSync}
        >
          Create share
        </Button>
        <Button variant="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
