/** Creates or edits a playbook: its name and its ordered steps. */
import { useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import type { Playbook } from "#common/api/rules.ts";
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
import { invalidateCachedQuery } from "../../lib/requestCache.ts";
import { deletePlaybook, loadPlaybook, PLAYBOOKS_KEY, savePlaybook } from "./playbooks/api.ts";
import { PlaybookPreviewDialog } from "./playbooks/dialogs.tsx";
import { PlaybookSteps } from "./playbooks/PlaybookSteps.tsx";

const LIST_PATH = "/app/playbooks";

function PlaybookForm({ playbook }: { playbook?: Playbook }) {
  const [name, setName] = useState(playbook?.name ?? "");
  const [description, setDescription] = useState(playbook?.description ?? "");
  const [steps, setSteps] = useState([...(playbook?.steps ?? [])]);
  const [isPreviewing, setIsPreviewing] = useState(false);
  const [action, navigate] = [useAction(), useNavigate()];

  function save({ closes }: { closes: boolean }) {
    if (name.trim() === "") return action.setError("Name is required");
    void action.run(async () => {
      const id = await savePlaybook(playbook?.id, {
        name: name.trim(),
        description: description.trim() || undefined,
        steps,
      });
      if (closes) await navigate(LIST_PATH);
      else if (!playbook) await navigate(`${LIST_PATH}/${encodeURIComponent(id)}/edit`, { replace: true });
    }, "Save failed");
  }

  async function remove(id: string) {
    await deletePlaybook(id);
    invalidateCachedQuery(PLAYBOOKS_KEY);
    await navigate(LIST_PATH);
  }

  return (
    <>
      <ActionError text={action.error} />
      <TextField
        label="Name"
        maxLength={80}
        placeholder="e.g. Research assistant"
        hint={playbook && `Start it in a chat with /capability ${playbook.slug}`}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextAreaField
        label="Description (optional)"
        maxLength={500}
        rows={2}
        placeholder="What does this playbook do?"
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
      <PlaybookSteps steps={steps} onChange={setSteps} />
      <div className="row">
        <Button variant="primary" busy={action.busy && "Saving…"} onClick={() => save({ closes: false })}>
          Save
        </Button>
        <Button disabled={action.busy} onClick={() => save({ closes: true })}>
          Save and close
        </Button>
        {steps.length > 0 && <Button onClick={() => setIsPreviewing(true)}>Run preview</Button>}
        {playbook && (
          <InlineConfirm
            small={false}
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
  const { id = "new" } = useParams();
  const isNew = id === "new";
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
