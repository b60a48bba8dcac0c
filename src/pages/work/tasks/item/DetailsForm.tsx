/** The editable fields of a task. */
import type { ChangeEvent } from "react";
import { type AssignmentKind, MAX_TITLE_LENGTH } from "#common/work.ts";
import { Button, TextAreaField, TextField, useLoad } from "#ui/index.ts";
import { authStore } from "../../../../lib/stores/auth.ts";
import { agentRequests } from "../../api.ts";
import { DayField, Form, SelectField } from "../../parts.tsx";
import { type Labels, WORK_PRIORITIES } from "../workItems.ts";
import type { ItemDraft } from "./useItemDraft.ts";

/**
 * Draws the form for a task's fields but holds none of their values: it reads them from the draft
 * and writes each change back through `set`. Saving and discarding are left to the parent's
 * callbacks. An assignment is a kind and a `ref` written together, and the kind decides whether a
 * list of agents or a field for a person appears beside it. The user's saved agents and own
 * address are fetched to fill those two.
 */
const ASSIGNEES: Labels<AssignmentKind> = [
  ["unassigned", "Nobody yet"],
  ["human", "A person"],
  ["agent", "One of my agents"],
];

/** By the names that the draft gives the fields. */
export const FIELD_LABELS = {
  acceptance_criteria: "What does a good result look like?",
  assignment: "Assigned to",
};

export function DetailsForm({
  draft: { fields, set, edits },
  isOfTeam,
  isSaving,
  onSave,
  onDiscard,
}: {
  /**
   * `edits` lists what differs from the saved task. While it is empty, the discard button and the
   * "Not saved yet" note are hidden.
   */
  draft: ItemDraft;
  isOfTeam: boolean;
  isSaving: boolean;
  onSave(): void;
  onDiscard(): void;
}) {
  // Undefined until loaded, so the list of agents can for a moment hold nothing but its
  // placeholder.
  const { data: agents } = useLoad(agentRequests.listSaved);
  // Who picks "A person" mostly takes the task.
  const ownAddress = authStore(({ user }) => user?.email ?? "");
  // What `ref` means depends on `kind`: the id of an agent, or the address or handle of a person.
  // A new kind therefore starts it afresh below, with the user's own address for a person and
  // empty for the others.
  const { kind, ref } = fields.assignment;
  // The draft takes the assignment as a whole, so the kind has to be passed along or it would be
  // lost.
  const setRef = (next: string) => set("assignment", { kind, ref: next });
  // Gives a text field its value and its handler in one spread. The event is typed by its `value`
  // alone, which fits inputs and text areas alike. Priority and assignment are left out because
  // their pickers hand over a value, not an event.
  const bind = (key: "title" | "description" | "acceptance_criteria" | "labels" | "due") => ({
    value: fields[key],
    onChange: (event: ChangeEvent<{ value: string }>) => set(key, event.target.value),
  });
  // An agent without a name is listed by its id. If the loaded agents are a1 and a2 and the task
  // has a3, a fourth entry for a3 is added after the placeholder and those two, so that the picker
  // can show the present choice. Until the agents are loaded, that entry is left out.
  const agentOptions: Labels = [
    ["", "Choose an agent"],
    ...(agents ?? []).map(({ id, name }) => [id, name || id] as const),
    ...(ref && agents?.every(({ id }) => id !== ref) ? [[ref, "An agent that is not yours"] as const] : []),
  ];

  return (
    <Form label="Task details" className="flow work-form" onSend={onSave}>
      <TextField label="Title" maxLength={MAX_TITLE_LENGTH} {...bind("title")} />
      <TextAreaField label="Description" rows={4} {...bind("description")} />
      <TextAreaField label={FIELD_LABELS.acceptance_criteria} rows={3} {...bind("acceptance_criteria")} />
      <div className="work-fields">
        <SelectField
          label="Priority"
          value={fields.priority}
          options={WORK_PRIORITIES}
          onPick={(priority) => set("priority", priority)}
        />
        <DayField label="Due" {...bind("due")} />
        <SelectField
          label={FIELD_LABELS.assignment}
          value={kind}
          options={ASSIGNEES}
          onPick={(next) => set("assignment", { kind: next, ref: next === "human" ? ownAddress : "" })}
        />
        {kind === "agent" && <SelectField label="Agent" value={ref} options={agentOptions} onPick={setRef} />}
        {kind === "human" && (
          <TextField
            label="Person"
            maxLength={128}
            value={ref}
            onChange={(event) => setRef(event.target.value)}
          />
        )}
      </div>
      {kind === "human" && isOfTeam && (
        <p className="note">Name somebody of your team by address or @handle, and they are told.</p>
      )}
      <TextField label="Labels (separate with commas)" {...bind("labels")} />
      <div className="row">
        <Button type="submit" variant="primary" disabled={isSaving || fields.title.trim() === ""}>
          Save changes
        </Button>
        {edits.length > 0 && (
          <>
            <Button variant="quiet" disabled={isSaving} onClick={onDiscard}>
              Discard changes
            </Button>
            <span className="note">Not saved yet.</span>
          </>
        )}
      </div>
    </Form>
  );
}
