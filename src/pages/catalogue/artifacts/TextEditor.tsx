/** A plain text from Corvane Desktop's library, which has no form and no YAML. */
import { type FormEvent, useState } from "react";
import type { ListedArtifact } from "#common/api/artifacts.ts";
import { Button, Notice, TextAreaField, TextField, useAction, useConfirmDialog } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { keepDraft, readDraft } from "../../../lib/drafts/draftStore.ts";
import { changeArtifact, deleteArtifact } from "./api.ts";
import { draftNameOf } from "./useArtifactDraft.ts";

/**
 * Edits the name, description and content of one plain text and keeps unsaved changes as a draft.
 * Three states work together: the record as last saved, the fields as typed, and the revision on
 * which the typed text is based. Typing renews the draft, a save sends fields and revision
 * together, and a save, discard or delete drops the draft. The `artifact` prop fills these states
 * on mount only, so another artifact needs a fresh mount, for instance through a `key`.
 */
export interface TextEditorProps {
  artifact: ListedArtifact;
  onSaved(): void;
  onDeleted(): void;
}

/**
 * Picks the editable fields in a fixed order, on which the JSON comparison below relies.
 */
const fieldsOf = ({ name, description, source_yaml }: ListedArtifact) => ({ name, description, source_yaml });

interface KeptText {
  readonly fields: ReturnType<typeof fieldsOf>;
  /** Of the text that was changed: a save over a newer one is refused. */
  readonly revision: string;
}

export function TextEditor({ artifact, onSaved, onDeleted }: TextEditorProps) {
  const draftName = draftNameOf(artifact.id);
  // Read once, on mount. From then on the state leads and the draft only follows it.
  const [kept] = useState(() => readDraft(draftName) as KeptText | undefined);
  const [saved, setSaved] = useState(artifact);
  const [fields, setFields] = useState(kept?.fields ?? fieldsOf(artifact));
  // A restored draft brings its own revision. If it was begun on "r1" and the record now stands at
  // "r2", the save still sends "r1", so the newer text is not overwritten unnoticed.
  const [revision, setRevision] = useState(kept?.revision ?? artifact.revision);
  const { busy, error, run } = useAction();
  const [confirm, dialog] = useConfirmDialog();
  // Compares with the last saved record, not with the prop, so after a save the new text is the
  // measure.
  const differs = (some: typeof fields) => JSON.stringify(some) !== JSON.stringify(fieldsOf(saved));

  const bind = (field: keyof typeof fields) => ({
    value: fields[field],
    readOnly: busy,
    onChange({ target }: { target: { value: string } }) {
      // Built by hand because `setFields` shows only in the next render; a draft made from
      // `fields` would lag one keystroke behind. The spread keeps the key order.
      const next = { ...fields, [field]: target.value };
      setFields(next);
      // Changing "Plan" to "Plans" keeps a draft; typing it back to "Plan" leaves no difference,
      // so undefined takes the draft's place.
      keepDraft(draftName, differs(next) ? { fields: next, revision } : undefined);
    },
  });
  function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void run(async () => {
      // The steps below run only once this has succeeded. If it throws, the typed text, its
      // revision and the draft stay for another try.
      const changed = await changeArtifact(saved.id, { ...fields, revision });
      setSaved(changed);
      setRevision(changed.revision);
      // The fields are taken from the answer, so they match the saved record even if the service
      // returned a different text.
      setFields(fieldsOf(changed));
      keepDraft(draftName, undefined);
      onSaved();
    });
  }
  function discard() {
    setFields(fieldsOf(saved));
    // The revision must go back with the text. Otherwise the next save would send the saved text's
    // successor with the revision of the discarded draft.
    setRevision(saved.revision);
    keepDraft(draftName, undefined);
  }
  async function remove() {
    const question = {
      title: `Delete ${saved.name}?`,
      message: "It also leaves Corvane Desktop's library. This cannot be undone.",
      confirmLabel: "Delete",
    };
    if (await confirm(question))
      await run(async () => {
        // The draft goes only after the deletion has succeeded; a failure leaves both the text and
        // its draft.
        await deleteArtifact(saved.id);
        keepDraft(draftName, undefined);
        onDeleted();
      });
  }

  return (
    <form className="flow" onSubmit={save}>
      <PageIntro title={`Edit: ${saved.name}`} />
      <p className="note">
        A {String(saved.body.label)} from Corvane Desktop's library, version {saved.version}. It is a plain
        text: it reaches a model only when you put it into a chat.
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
        {differs(fields) && (
          <Button variant="quiet" disabled={busy} onClick={discard}>
            Discard changes
          </Button>
        )}
        <Button variant="quiet" disabled={busy} onClick={remove}>
          Delete
        </Button>
      </div>
      {dialog}
    </form>
  );
}
