/** Creates or edits a playbook: its name and its ordered steps. */
import { useRef, useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import type { Playbook, PlaybookStep } from "#common/api/rules.ts";
import {
  AlertLine,
  Button,
  InlineConfirm,
  LoadingState,
  TextAreaField,
  TextField,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { ActionError } from "../../components/ActionError.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import { invalidateCachedQuery } from "../../lib/requestCache.ts";
import { deletePlaybook, listPlaybooks, loadPlaybook, PLAYBOOKS_KEY, savePlaybook } from "./playbooks/api.ts";
import { PlaybookPreviewDialog } from "./playbooks/dialogs.tsx";
import { PlaybookSteps } from "./playbooks/PlaybookSteps.tsx";
import { describeUses } from "./playbooks/uses.ts";

const LIST_PATH = "/app/playbooks";

/**
 * These are the starting values when no stored playbook is passed in. The steps are typed
 * read-only because this one array serves as the start of each new form.
 */
const NEW_PLAYBOOK = { name: "", description: "", steps: [] as readonly PlaybookStep[] };

/**
 * Without `playbook` the form creates a record, with it the form edits that record. The difference
 * decides the draft's name, whether `base` is sent, whether the list of playbooks is loaded, and
 * whether the written steps and the delete button appear.
 */
function PlaybookForm({ playbook }: { playbook?: Playbook }) {
  // The save callback puts the id here and `save` reads it once `form.submit` has answered, since
  // the submit result is used just as a yes or no. A ref holds the new value at once, where state
  // would still show the old one inside the running function.
  const savedId = useRef(playbook?.id);
  const form = useRecordForm(
    `playbook:${playbook?.id ?? "new"}`,
    playbook ?? NEW_PLAYBOOK,
    async ({ base, ...change }) => {
      // A change without steps leaves `steps` undefined. Otherwise the read-only array is copied
      // into a mutable one for the request.
      const fields = { ...change, steps: change.steps && [...change.steps] };
      // `base` goes along for a stored playbook. A new one has no earlier version to compare with,
      // so its `base` is dropped and its id is undefined.
      savedId.current = await savePlaybook(playbook?.id, playbook ? { ...fields, base } : fields);
    },
  );
  const { name, description, steps } = form.values;
  const [isPreviewing, setIsPreviewing] = useState(false);
  // The full list serves the delete question through `describeUses`, so a new playbook, which has
  // no delete button, does not load it.
  const all = useLoad(listPlaybooks, { enabled: playbook !== undefined });
  const [action, navigate] = [useAction(), useNavigate()];

  async function save({ closes }: { closes: boolean }) {
    // A name of spaces counts as missing, and nothing is submitted. The message stays until a
    // later save gets past this check.
    if (name.trim() === "") return action.setError("Name is required");
    action.clearError();
    // An unsuccessful submit ends here, so the form stays open with the typed values and the error
    // or conflict shown above it.
    if (!(await form.submit("Save failed"))) return;
    // Closing goes to the list. A first save without closing moves to the new record's edit
    // address and replaces the "new" entry in the history, so Back does not lead to a blank form.
    // A stored playbook saved without closing stays where it is.
    if (closes) await navigate(LIST_PATH);
    else if (!playbook)
      await navigate(`${LIST_PATH}/${encodeURIComponent(savedId.current ?? "")}/edit`, { replace: true });
  }

  async function remove(id: string) {
    // The deletion has to succeed first. If it throws, the cached list, the typed changes and the
    // address are left as they were, and `action.run` handles the failure.
    await deletePlaybook(id);
    // The Playbooks page reads its list under this key, so it must not go on showing the deleted
    // row from the cache.
    invalidateCachedQuery(PLAYBOOKS_KEY);
    form.discard();
    await navigate(LIST_PATH);
  }

  return (
    <>
      <ActionError text={action.error || form.save.error} />
      <SaveConflictNotice conflict={form.conflict} />
      <TextField
        label="Name"
        maxLength={80}
        placeholder="e.g. Research assistant"
        hint={playbook && `Start it in a chat with /capability ${playbook.slug}`}
        value={name}
        onChange={({ target }) => form.change({ name: target.value })}
      />
      <TextAreaField
        label="Description (optional)"
        maxLength={500}
        rows={2}
        placeholder="What does this playbook do?"
        value={description}
        onChange={({ target }) => form.change({ description: target.value })}
      />
      <PlaybookSteps
        steps={steps}
        silent={playbook?.silent_steps}
        onChange={(changed) => form.change({ steps: changed })}
      />
      {playbook && playbook.written_steps.length > 0 && (
        <div className="flow">
          <h2 className="heading">Written steps ({playbook.written_steps.length})</h2>
          <ol className="playbook-written">
            {playbook.written_steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
          <p className="note">
            These are part of the playbook's own text.{" "}
            <Link className="link" to={`/app/artifacts/${encodeURIComponent(playbook.id)}`}>
              Edit the text
            </Link>
          </p>
        </div>
      )}
      <div className="row">
        <Button variant="primary" busy={form.save.busy && "Saving…"} onClick={() => save({ closes: false })}>
          Save
        </Button>
        <Button disabled={form.save.busy} onClick={() => save({ closes: true })}>
          Save and close
        </Button>
        {form.hasChanges && (
          <Button variant="quiet" disabled={form.save.busy} onClick={form.discard}>
            Discard changes
          </Button>
        )}
        {steps.length > 0 && <Button onClick={() => setIsPreviewing(true)}>Run preview</Button>}
        {playbook && (
          <InlineConfirm
            small={false}
            question={describeUses(playbook, all.data)}
            confirmLabel="Delete"
            onConfirm={() => action.run(() => remove(playbook.id), "Delete failed")}
          >
            Delete playbook
          </InlineConfirm>
        )}
      </div>
      {isPreviewing && <PlaybookPreviewDialog steps={steps} onClose={() => setIsPreviewing(false)} />}
    </>
  );
}

export default function PlaybookEditor() {
  // An address without an id is treated like the literal id "new", and both open an empty form.
  const { id = "new" } = useParams();
  const isNew = id === "new";
  // Nothing is requested for "new". For a stored playbook the form is mounted once the data is
  // there, and its `key` is the id, so moving to another playbook starts a fresh form and does not
  // carry over the state of the previous one.
  const stored = useLoad(() => loadPlaybook(id), { key: id, enabled: !isNew });
  return (
    <div className="page flow">
      <PageIntro
        title={isNew ? "New playbook" : "Edit playbook"}
        trail={<Link to={LIST_PATH}>← Playbooks</Link>}
      />
      {stored.loading && <LoadingState />}
      {stored.error && <AlertLine onRetry={stored.reload}>Failed to load playbook</AlertLine>}
      {isNew && <PlaybookForm />}
      {stored.data && <PlaybookForm key={id} playbook={stored.data} />}
    </div>
  );
}
