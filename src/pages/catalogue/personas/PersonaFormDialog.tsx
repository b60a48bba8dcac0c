/** Asks for a persona's name and description. */
import { type FormEvent, useId, useState } from "react";
import type { Persona, PersonaFields } from "#common/api/personas.ts";
import { Button, Dialog, TextAreaField, TextField } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";

/** The changed fields; of an edit, with what they were before. */
export type PersonaChange = Partial<PersonaFields> & { base: Record<string, unknown> };

export interface PersonaFormDialogProps {
  /**
   * Decides the wording alone. The starting values and the draft's key come from `persona`, so an
   * edit has to pass one.
   */
  mode: "create" | "edit";
  persona?: Persona | undefined;
  /**
   * A promise, so that the form can wait for the outcome before the dialog closes.
   */
  onSave(change: PersonaChange): Promise<unknown>;
  onClose(): void;
}

export function PersonaFormDialog({ mode, persona, onSave, onClose }: PersonaFormDialogProps) {
  // Ties the submit button to the form: the button sits in the dialog's foot, outside the form
  // element, and would submit nothing without the shared id.
  const formId = useId();
  // State without a setter holds the values from the moment of opening. If `persona` changes while
  // the dialog is open, what counts as stored stays the same.
  const [stored] = useState({ name: persona?.name ?? "", description: persona?.description ?? "" });
  // Each persona has a draft of its own under its id, and a new one uses `profile:new`.
  const form = useRecordForm(`profile:${persona?.id ?? "new"}`, stored, onSave);
  const { name, description } = form.values;

  async function submit(event: FormEvent): Promise<void> {
    // Keeps the browser from sending the form itself and loading a new page.
    event.preventDefault();
    // A name of nothing but spaces sends no request. The dialog closes when the submit reports
    // success; otherwise it stays open with the typed text and shows the error or the conflict.
    if (name.trim() !== "" && (await form.submit("Save failed"))) onClose();
  }
  // Throws the draft away before closing. Closing the dialog by other means runs `onClose` without
  // this step.
  function cancel() {
    form.discard();
    onClose();
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="md"
      title={mode === "create" ? "New persona" : "Edit persona"}
      foot={
        <>
          <Button onClick={cancel}>Cancel</Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            disabled={name.trim() === ""}
            busy={form.save.busy && "Saving…"}
          >
            {mode === "create" ? "Create persona" : "Save changes"}
          </Button>
        </>
      }
    >
      <form id={formId} className="stack" onSubmit={submit}>
        <TextField
          label="Name"
          maxLength={64}
          placeholder="e.g. Work, Research, Creative"
          value={name}
          onChange={(event) => form.change({ name: event.target.value })}
        />
        <TextAreaField
          label="Description (optional)"
          rows={3}
          maxLength={500}
          placeholder="Describe the tone, focus, or purpose of this persona"
          value={description}
          onChange={(event) => form.change({ description: event.target.value })}
        />
        <ActionError text={form.save.error} />
        <SaveConflictNotice conflict={form.conflict} />
      </form>
    </Dialog>
  );
}
