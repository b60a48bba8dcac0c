/** A memory's current words, and the form that corrects them. */
import { useState } from "react";
import { editableText, type MemoryRecord } from "#common/memory.ts";
import { Button, Checkbox } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { assertMemory } from "../api.ts";
import { ReviewLink } from "../parts.tsx";

interface Props {
  memory: MemoryRecord;
  /**
   * When false, the read view is shown even if the form holds unsaved changes, and the button that
   * opens the editor is hidden.
   */
  changeable: boolean;
  onSaved(): Promise<void>;
}

export function ContentEditor({ memory, changeable, onSaved }: Props) {
  const stored = editableText(memory.body);
  const form = useRecordForm(`memory-words:${memory.id}`, { content: stored }, save);
  // Only one of two reasons to show the editor. Unsaved changes in the form show it too, so
  // setting this to false does not by itself close it.
  const [isOpen, setOpen] = useState(false);
  // What was typed before a reload, or while a save was under way, stays.
  const isEditing = isOpen || form.hasChanges;
  const [consent, setConsent] = useState(false);
  const [underReview, setUnderReview] = useState(false);
  const sensitive = memory.sensitivity === "sensitive";

  // Sends a correction only if the content is present and differs from `base.content`. With a base
  // of "Likes tea", saving "Likes tea" makes no request but still refreshes and closes the editor,
  // while "Likes green tea" is sent as a refinement of this memory. The text is sent as typed,
  // with no JSON parsing.
  async function save({ content, base }: { content?: string; base: Record<string, unknown> }) {
    if (content !== undefined && content !== base.content) {
      const { action } = await assertMemory({
        ...{ content, base, intent: "correction", relation: "refinement", target_memory_id: memory.id },
        ...{ scope_type: memory.scope_type, scope_id: memory.scope_id },
        ...(sensitive && { sensitive_consent: true }),
      });
      // Set inside the branch, so a save that sends nothing leaves the earlier review notice as it
      // was. The notice appears in the read view, once the editor has closed.
      setUnderReview(action === "review");
    }
    // The editor closes only after the parent's callback has finished. If the request or the
    // callback rejects, `close` is not reached, and the consent tick stays as it was.
    await onSaved();
    close();
  }
  // Resets only the local state. It leaves the form's text alone, which is why `cancel` has to
  // discard that separately.
  function close() {
    setConsent(false);
    setOpen(false);
  }
  // The discard is essential: while the form still has changes, `isEditing` stays true and the
  // editor would remain on screen despite `close`.
  function cancel() {
    form.discard();
    close();
  }

  // The read view shows the stored words, not the typed ones. It also covers a memory that stops
  // being changeable while it is being edited.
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
        {changeable && <Button onClick={() => setOpen(true)}>Correct this memory</Button>}
      </>
    );
  return (
    <form className="flow memory-consent" onSubmit={onSubmit(() => form.submit())}>
      <textarea
        className="input"
        aria-label="Correct memory content"
        // biome-ignore lint/a11y/noAutofocus: the box takes the place of the button that opened it
        autoFocus
        rows={8}
        value={form.values.content}
        onChange={({ target }) => form.change({ content: target.value })}
      />
      <p className="note">
        Saving creates a user-correction revision; the previous value remains in history.
      </p>
      {sensitive && (
        <Checkbox checked={consent} onChange={({ target }) => setConsent(target.checked)}>
          I explicitly consent to storing this sensitive correction.
        </Checkbox>
      )}
      <ActionError text={form.save.error} />
      <SaveConflictNotice conflict={form.conflict} />
      <div className="row">
        <Button
          type="submit"
          variant="primary"
          busy={form.save.busy && "Saving…"}
          disabled={sensitive && !consent}
        >
          Save correction
        </Button>
        <Button onClick={cancel}>Cancel</Button>
      </div>
    </form>
  );
}
