/** Hands a folder of exports to the daemon on this computer, or shows the command that does the same. */
import { useState } from "react";
import { Button, CopyButton, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { importLocalFolder, isDaemonRunning } from "../api.ts";

/** A folder from somebody else's archive can be named so that a shell would run it. */
export const importCommand = (folder: string): string => `dw import "${folder.replace(/[\\"$`]/g, "\\$&")}"`;

export function LocalFolderImport() {
  const [folder, setFolder] = useState("");
  // Whoever only opens the page would wonder why their browser asks for access to this device.
  const { data: running } = useLoad(isDaemonRunning, { enabled: folder !== "" });
  const [count, setCount] = useState<number>();
  const { busy, error, clearError, run } = useAction();

  function pick(file: File | undefined) {
    if (!file) return;
    setFolder(file.webkitRelativePath.split("/")[0] ?? "");
    setCount(undefined);
    clearError();
  }
  async function send() {
    setCount(undefined);
    const reply = await importLocalFolder(folder);
    if (reply.error) throw new Error(reply.error);
    setCount(reply.count ?? 0);
  }

  return (
    <div className="flow import-group">
      <div>
        <h2 className="heading">Import a local folder</h2>
        <p className="note">
          Pick a folder containing exported conversations. They go to Corvane Desktop on this computer.
        </p>
      </div>
      <div className="row">
        <label className="button file-button">
          <input
            className="unseen"
            type="file"
            {...{ webkitdirectory: "" }}
            onChange={({ target }) => pick(target.files?.[0])}
          />
          Choose a folder
        </label>
        {folder && <span>{folder}</span>}
        {folder && running && (
          <Button busy={busy && "Sending…"} onClick={() => run(send)}>
            Import into Corvane Desktop
          </Button>
        )}
      </div>
      {folder && running === false && (
        <p className="row">
          Corvane Desktop is not running — use the CLI instead:
          <code className="import-command">{importCommand(folder)}</code>
          <CopyButton text={importCommand(folder)} />
        </p>
      )}
      {count !== undefined && <p role="status">Imported {count} conversation(s)</p>}
      <ActionError prefix="Error: " text={error} />
    </div>
  );
}
