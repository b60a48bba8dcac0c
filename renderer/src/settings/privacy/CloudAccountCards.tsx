/** Takes the account's data home, or deletes it for good behind a word that must be typed. */
import { useState } from "react";
import { type Action, AlertLine, Badge, Button, StatusLine, TextField } from "#ui/index.ts";
import { privacyBridge, type Result } from "../../lib/bridge/index.ts";
import { formatCount } from "../../lib/format.ts";

/**
 * Compared exactly, so "delete" or a trailing blank keeps the button locked. The field's label
 * spells the word out separately and has to change with it.
 */
const CONFIRMATION = "DELETE";

/**
 * A count of zero turns its sentence into false, which the filter drops before joining. With 0
 * remote tasks and 2 local errors, the notice has the opening text and the sentence on local
 * cleanup.
 */
function deletionNotice(result: Result<"privacy.deleteAccount">): string {
  return [
    `Account deleted. Removed ${result.conversationsDeleted} cloud and ${result.localConversationsRetracted} local conversation records. The conversations that your account never held were kept.`,
    result.remoteCleanupTasks > 0 &&
      `${result.remoteCleanupTasks} remote cleanup task(s) remain durably queued.`,
    result.localCleanupErrors > 0 && `${result.localCleanupErrors} local cleanup step(s) need attention.`,
  ]
    .filter(Boolean)
    .join(" ");
}

interface CloudAccountInput {
  /** The account can't be reached, or something else is under way. */
  blocked: boolean;
  /**
   * Both actions belong to the parent, which works out blocked from them. An export under way
   * thereby locks the deletion too, and the other way round.
   */
  exporting: Action;
  deletion: Action;
  /**
   * Awaited inside the deletion action, which is therefore not over before the parent has read the
   * new state.
   */
  onDeleted(): Promise<void>;
}

export function CloudAccountCards({ blocked, exporting, deletion, onDeleted }: CloudAccountInput) {
  const [typed, setTyped] = useState("");
  const [saved, setSaved] = useState("");
  const [deleted, setDeleted] = useState("");

  const saveCopy = () => {
    // Cleared first, so the notice of an earlier export does not stand beside a failed or
    // cancelled one.
    setSaved("");
    void exporting.run(async () => {
      const result = await privacyBridge.exportAccount();
      // Cancelling is a choice, not a failure, and ends without a notice or an error. It has to be
      // tested before exported, or a cancelled export without a file would be reported as failed.
      if (result.canceled) return;
      // Thrown so that an answer without success takes the same way as a failed call and shows up
      // in exporting.error.
      if (!result.exported) throw new Error("The account could not be saved. Nothing was written.");
      setSaved(`Saved ${result.filename ?? "the export"} · ${formatCount(result.bytes)} bytes.`);
    });
  };

  const deleteAccount = () => {
    // Repeats the button's condition, so that the rule holds in the function itself and not just
    // in the markup.
    if (typed !== CONFIRMATION) return;
    setDeleted("");
    void deletion.run(async () => {
      const result = await privacyBridge.deleteAccount();
      if (!result.deleted) throw new Error("The account was not deleted. Try again in a moment.");
      // Emptying the field locks the button again, and another deletion needs the word anew. After
      // a failure the word stays, so a retry is one click.
      setTyped("");
      // Set before the parent reads again, so the outcome is on screen whatever that reading
      // brings.
      setDeleted(deletionNotice(result));
      await onDeleted();
    });
  };

  return (
    <div className="privacy-account">
      <section className="privacy-export-card" aria-label="Export">
        <h3 className="heading">Your cloud data, on demand.</h3>
        <p className="lead">Save a copy of everything in your Corvane account to a file on this computer.</p>
        {exporting.error && <AlertLine>{exporting.error}</AlertLine>}
        {saved && <StatusLine onDismiss={() => setSaved("")}>{saved}</StatusLine>}
        <Button busy={exporting.busy && "Preparing export…"} disabled={blocked} onClick={saveCopy}>
          Export account
        </Button>
      </section>
      <section className="privacy-delete-card" aria-label="Deletion">
        <Badge tone="danger">Irreversible</Badge>
        <h3 className="heading">Delete account</h3>
        <p className="lead">
          Deletes the account with its conversations, devices, and owned blobs. After server confirmation,
          this device removes its copies of them and signs out. Private, imported and captured conversations
          stay, and so do backup folders.
        </p>
        {deletion.error && <AlertLine>{deletion.error}</AlertLine>}
        {deleted && <StatusLine onDismiss={() => setDeleted("")}>{deleted}</StatusLine>}
        <div className="privacy-delete-card__do">
          <TextField
            label="Type DELETE"
            placeholder={CONFIRMATION}
            autoComplete="off"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button
            variant="danger"
            busy={deletion.busy && "Deleting account…"}
            disabled={blocked || typed !== CONFIRMATION}
            onClick={deleteAccount}
          >
            Permanently delete account
          </Button>
        </div>
      </section>
    </div>
  );
}
