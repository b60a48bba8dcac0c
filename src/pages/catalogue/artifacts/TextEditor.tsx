/** A plain text from the desktop's library, which has no form and no YAML. */
import { type FormEvent, useState } from "react";
import type { ListedArtifact } from "#common/api/artifacts.ts";
import { Button, Notice, TextAreaField, TextField, useAction, useConfirmDialog } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { changeArtifact, deleteArtifact } from "./api.ts";

export interface TextEditorProps {
  artifact: ListedArtifact;
  /** Told whether the fields differ from what is saved. */
  onEdit(hasChanges: boolean): void;
  onSaved(): void;
  onDeleted(): void;
}

const fieldsOf = ({ name, description, source_yaml }: ListedArtifact) => ({ name, description, source_yaml });

export function TextEditor({ artifact, onEdit, onSaved, onDeleted }: TextEditorProps) {
  const [saved, setSaved] = useState(artifact);
  const [fields, setFields] = useState(fieldsOf(artifact));
  const { busy, error, run } = useAction();
  const [confirm, dialog] = useConfirmDialog();
  const differs = (some: typeof fields) => JSON.stringify(some) !== JSON.stringify(fieldsOf(saved));

  const bind = (field: keyof typeof fields) => ({
    value: fields[field],
    readOnly: busy,
    onChange({ target }: { target: { value: string } }) {
      const next = { ...fields, [field]: target.value };
      setFields(next);
      onEdit(differs(next));
    },
  });
  function save(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      const changed = await changeArtifact(saved.id, { ...fields, revision: saved.revision });
      setSaved(changed);
      setFields(fieldsOf(changed));
      onEdit(false);
      onSaved();
    });
  }
  async function remove() {
    const question = {
      title: `Delete ${saved.name}?`,
      message: "It also leaves the desktop's library. This cannot be undone.",
      confirmLabel: "Delete",
    };
    if (await confirm(question)) await run(() => deleteArtifact(saved.id).then(onDeleted));
  }

  return (
    <form className="flow" onSubmit={save}>
      <PageIntro title={`Edit: ${saved.name}`} />
      <p className="note">
        A {String(saved.body.label)} from the desktop's library, version {saved.version}. It is a plain text:
        it reaches a model only when you put it into a chat.
      </p>
      <TextField label="Name" required maxLength={160} {...bind("name")} />
      <TextField label="Description" maxLength={1_000} {...bind("description")} />
      <TextAreaField
        label="Reusable content"
        required
        rows={14}
        maxLength={100_000}
        {...bind("source_yaml")}
      />
      {error && (
        <Notice kind="error" role="alert">
          {error}
        </Notice>
      )}
      {saved !== artifact && !differs(fields) && <Notice kind="success">Artifact saved.</Notice>}
      <div className="row">
        <Button type="submit" variant="primary" busy={busy && "Saving…"}>
          Save changes
        </Button>
        <Button variant="quiet" disabled={busy} onClick={remove}>
          Delete
        </Button>
      </div>
      {dialog}
    </form>
  );
}
