/** Asks for a persona's name and description. */
import { type FormEvent, useId, useState } from "react";
import type { Persona, PersonaFields } from "#common/api/personas.ts";
import { Button, Dialog, TextAreaField, TextField, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";

export interface PersonaFormDialogProps {
  mode: "create" | "edit";
  persona?: Persona | undefined;
  onSave(fields: PersonaFields): Promise<unknown>;
  onClose(): void;
}

export function PersonaFormDialog({ mode, persona, onSave, onClose }: PersonaFormDialogProps) {
  const formId = useId();
  const [name, setName] = useState(persona?.name ?? "");
  const [description, setDescription] = useState(persona?.description ?? "");
  const save = useAction();

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (name.trim() === "") return;
    // An edit sends the empty text too, or a description could never be removed.
    const sendsDescription = mode === "edit" || description.trim() !== "";
    const fields = { name: name.trim(), ...(sendsDescription && { description: description.trim() }) };
    if (await save.run(() => onSave(fields), "Save failed")) onClose();
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="md"
      title={mode === "create" ? "New profile" : "Edit profile"}
      foot={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            disabled={name.trim() === ""}
            busy={save.busy && "Saving…"}
          >
            {mode === "create" ? "Create profile" : "Save changes"}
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
          onChange={(event) => setName(event.target.value)}
        />
        <TextAreaField
          label="Description (optional)"
          rows={3}
          maxLength={500}
          placeholder="Describe the tone, focus, or purpose of this profile"
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
        <ActionError text={save.error} />
      </form>
    </Dialog>
  );
}
