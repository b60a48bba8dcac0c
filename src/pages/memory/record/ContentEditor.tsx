/** A memory's current words, and the form that corrects them. */
import { useState } from "react";
import type { MemoryRecord } from "#common/memory.ts";
import { Button, Checkbox, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { readDraft } from "../../../lib/drafts/draftStore.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { assertMemory } from "../api.ts";
import { editableText, ReviewLink } from "../parts.tsx";

interface Props {
  memory: MemoryRecord;
  changeable: boolean;
  onSaved(): Promise<void>;
}

export function ContentEditor({ memory, changeable, onSaved }: Props) {
  const stored = editableText(memory.body);
  const draftName = `memory-correction:${memory.id}`;
  const [text, setText] = useDraft<string>(draftName, stored);
  const [isEditing, setEditing] = useState(text !== stored);
  const [consent, setConsent] = useState(false);
  const [underReview, setUnderReview] = useState(false);
  const { busy, error, clearError, run } = useAction();
  const sensitive = memory.sensitivity === "sensitive";

  async function save() {
    const { action } = await assertMemory({
      content: text,
      intent: "correction",
      relation: "refinement",
      target_memory_id: memory.id,
      scope_type: memory.scope_type,
      scope_id: memory.scope_id,
      ...(sensitive && { sensitive_consent: true }),
    });
    setUnderReview(action === "review");
    await onSaved();
    // What was typed meanwhile stays.
    if ((readDraft(draftName) ?? stored) === text) stopEditing();
  }
  function stopEditing() {
    setText(undefined);
    setConsent(false);
    setEditing(false);
  }
  function startEditing() {
    clearError();
    setEditing(true);
  }

  if (!isEditing || !changeable)
    return (
      <>
        <p className="memory-text" dir="auto">
          {stored}
        </p>
        {underReview && (
          <p role="status">
            <ReviewLink />
          </p>
        )}
        {changeable && <Button onClick={startEditing}>Correct this memory</Button>}
      </>
    );
  return (
    <form className="flow memory-consent" onSubmit={onSubmit(() => run(save))}>
      <textarea
        className="input"
        aria-label="Correct memory content"
        // biome-ignore lint/a11y/noAutofocus: the box takes the place of the button that opened it
        autoFocus
        rows={8}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <p className="note">
        Saving creates a user-correction revision; the previous value remains in history.
      </p>
      {sensitive && (
        <Checkbox checked={consent} onChange={({ target }) => setConsent(target.checked)}>
          I explicitly consent to storing this sensitive correction.
        </Checkbox>
      )}
      <ActionError text={error} />
      <div className="row">
        <Button type="submit" variant="primary" busy={busy && "Saving…"} disabled={sensitive && !consent}>
          Save correction
        </Button>
        <Button onClick={stopEditing}>Cancel</Button>
      </div>
    </form>
  );
}
