/** Takes everything out of the account, or ends it. */

import { useState } from "react";
import { useNavigate } from "react-router";
import { Button, downloadBlob, TextField, useAction } from "#ui/index.ts";
import { whileLeaving } from "../../../lib/api/sessionRefresh.ts";
import { signOutByHand } from "../../../lib/signOut.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { deleteAccount, loadExport } from "../api.ts";
import { ErrorLine, SettingsCard } from "../parts/index.ts";
import "./data.css";

/**
 * Lets the user download the account's data or delete the account. The two blocks are independent,
 * each with its own useAction, so a failed export does not show up as an error of the deletion.
 * Export passes a blob from the loader to the browser's download and reports progress on the way.
 * Deletion is released by typing this word, then deletes, signs out, goes to the login page and
 * reports there what is left in the bucket.
 */
const CONFIRMATION = "DELETE";

function DataExportBlock() {
  const { busy, error, run } = useAction();
  const [megabytes, setMegabytes] = useState(0);
  // Zero doubles as the sign that nothing countable has arrived, so the text stays "Preparing..."
  // until the first full megabyte.
  const progress = megabytes > 0 ? `Downloading… ${megabytes.toLocaleString()} MB` : "Preparing...";
  // The file stays a blob from end to end: as one text, a large account would not fit.
  const download = async () => {
    // Clears the figure of an earlier download; otherwise a second one would begin with the old
    // count.
    setMegabytes(0);
    // Rounding down to whole megabytes, of a million bytes each, turns 2,500,000 bytes into 2. It
    // also saves rendering: progress calls within the same megabyte set an equal state, which
    // React ignores.
    const file = await loadExport((bytes) => setMegabytes(Math.floor(bytes / 1_000_000)));
    // Without a file nothing is offered for download. The time in the name keeps repeated exports
    // apart.
    if (file) downloadBlob(`corvane-export-${Date.now()}.json`, file);
  };
  return (
    <SettingsCard
      title="Export your data"
      hint="Everything we have: account metadata + every conversation, as one JSON file. Only private conversations stay encrypted, with your passphrase's key. No passwords or keys are in it."
    >
      <ErrorLine text={error} />
      <div>
        <Button busy={busy && progress} onClick={() => run(download, "Export failed")}>
          Download my data
        </Button>
      </div>
    </SettingsCard>
  );
}

function DeleteAccountBlock() {
  const [typed, setTyped] = useState("");
  const { busy, error, run } = useAction();
  const navigate = useNavigate();
  const isAdministrator = authStore(({ user }) => user?.isAdmin);

  // The order matters: the deletion is requested while the user is still signed in, and signing
  // out follows. If deleteAccount throws, neither the sign-out nor the navigation is reached, and
  // the block shows the error. The reply is passed out of the callback because its counts are
  // needed afterwards.
  const remove = async () => {
    const { blobDeleteErrors, remoteCleanupTasks } = await whileLeaving(async () => {
      const deleted = await deleteAccount();
      await signOutByHand({ keepsLook: false });
      return deleted;
    });
    // The messages wait until the navigation is done, so they appear after this page has been
    // left. The two counts are checked separately, and both messages can appear for one deletion.
    await navigate("/login?deleted=1");
    if (blobDeleteErrors > 0)
      notifyToast(
        `Your account is deleted, but ${blobDeleteErrors} encrypted copies could not be removed from the bucket.`,
      );
    if (remoteCleanupTasks > 0)
      notifyToast(
        `Your account is deleted. Its ${remoteCleanupTasks} encrypted copies are still being removed from the bucket: if that is your own, keep its key valid for some minutes.`,
      );
  };

  // The comparison is exact: "delete" in lower case or "DELETE" with a space after it leaves the
  // button disabled. The administrator paragraph is information and does not block the deletion.
  return (
    <section className="settings-card delete-account">
      <h2 className="heading">Delete my account</h2>
      <p className="settings-card__text">
        This permanently deletes your account, all your conversations, all blobs (including in your own
        storage bucket if configured), all device registrations, and the vendor keys that you have given to
        teams. What your calls cost stays in the books. What you wrote in rooms, groups, tasks and shared
        whiteboards, and into a team's memory and instructions, stays there for the others, without your name.
        Copies stay in a bucket that you no longer name here. <strong>Cannot be undone.</strong>
      </p>
      {isAdministrator && (
        <p className="settings-card__text">
          You are an administrator of this service. If no other is left, another account becomes one: that of
          whoever has the most rights in your teams, or has been here the longest. To choose somebody else,
          name their address in the setting CORVANE_ADMINS first.
        </p>
      )}
      <TextField
        label={
          <>
            Type <code className="settings-code">{CONFIRMATION}</code> to confirm.
          </>
        }
        placeholder={CONFIRMATION}
        autoComplete="off"
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      <ErrorLine text={error} />
      <div className="row">
        <Button
          variant="danger-now"
          disabled={typed !== CONFIRMATION}
          busy={busy && "Deleting..."}
          onClick={() => run(remove, "Deletion failed")}
        >
          Permanently delete my account
        </Button>
      </div>
    </section>
  );
}

export function DataAndAccount() {
  return (
    <div className="settings-stack">
      <DataExportBlock />
      <DeleteAccountBlock />
    </div>
  );
}
