/** Shares a picked file or folder with somebody, or keeps it in step with the user's own devices. */
import { type FormEvent, useState } from "react";
import { AlertLine, Button, Checkbox, Notice, TextField, useAction } from "#ui/index.ts";
import { sharesBridge } from "../../lib/bridge/index.ts";
import { OWN_DEVICES_HANDLE } from "./shareTexts.ts";

export function NewShareForm({ onCreated, onCancel }: { onCreated(): void; onCancel(): void }) {
  const [path, setPath] = useState("");
  const [folderSync, setFolderSync] = useState(false);
  const [handle, setHandle] = useState("");
  const [readOnly, setReadOnly] = useState(true);
  const [end, setEnd] = useState("");
  const picking = useAction();
  const creating = useAction();
  const error = picking.error || creating.error;

  const pick = (sourceType: "file" | "folder") => {
    creating.clearError();
    void picking.run(async () => {
      const picked = await sharesBridge.choosePath(sourceType);
      if (!picked.canceled && picked.path) setPath(picked.path);
    });
  };

  const create = (event: FormEvent) => {
    event.preventDefault();
    picking.clearError();
    void creating.run(async () => {
      await sharesBridge.createShare(
        folderSync
          ? { path, withHandle: OWN_DEVICES_HANDLE, readOnly: false }
          : {
              path,
              withHandle: handle.trim(),
              readOnly,
              ...(end && { expiresAt: new Date(end).toISOString() }),
            },
      );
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
      {!folderSync && (
        <>
          <Notice kind="warning">
            Sharing with a handle is not possible yet. Such a share is kept on this computer, and nobody gets
            the files.
          </Notice>
          <div className="new-share__fields">
            <TextField
              label="Share with this handle"
              placeholder="@river"
              maxLength={64}
              autoComplete="off"
              value={handle}
              onChange={(event) => setHandle(event.target.value)}
            />
            <TextField
              label="Access ends (leave empty for no end)"
              type="datetime-local"
              value={end}
              onChange={(event) => setEnd(event.target.value)}
            />
          </div>
          <Checkbox checked={readOnly} onChange={(event) => setReadOnly(event.target.checked)}>
            They can read but not change files
          </Checkbox>
        </>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      <div className="row">
        <Button
          type="submit"
          variant="send"
          busy={creating.busy && "Creating…"}
          disabled={!path || (!folderSync && !handle.trim())}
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
