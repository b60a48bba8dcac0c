/** A project's workflows: their versions, and the editor that saves the next one. */
import { useState } from "react";
import type { Workflow, WorkflowStep } from "#common/api/work/setup.ts";
import { MAX_TITLE_LENGTH, MAX_WORKFLOW_STEPS } from "#common/work.ts";
import { Button, Checkbox, TextField, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { ProblemList } from "../../../components/ProblemList.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { workManagementApi } from "../api.ts";
import { Form, Section, SelectField } from "../parts.tsx";
import { LoadError } from "../tasks/LoadError.tsx";
import { workErrorMessage } from "../tasks/workItems.ts";
import { WritersOnly } from "../WritersOnly.tsx";
import { changeRow, createRow, removeRow, type SetupSectionProps, useEditorSave } from "./setupSection.ts";

/**
 * Steps have no id while they are edited; it follows from their position when the workflow is put
 * together for saving.
 */
type Step = Omit<WorkflowStep, "id">;

const STEP_KIND_LABELS = [
  ["task", "Task"],
  ["review", "Review"],
  ["approval", "Approval"],
] as const;
const ASSIGNEES = [
  ["unassigned", "Decide later"],
  ["human", "A person"],
  ["agent", "An agent"],
] as const;
/**
 * The server's "active" is shown as "published", the word that matches the button.
 */
const STATE_WORDS = { draft: "draft", active: "published", replaced: "replaced" };
const BLANK_STEP: Step = { title: "", kind: "task", assignee_kind: "unassigned", depends_on: [] };

/**
 * Counts from 1 like the legends, so index 0 is "s1" and belongs to "Step 1".
 */
const stepId = (index: number) => `s${index + 1}`;

interface StepFieldsProps {
  step: Step;
  index: number;
  onChange(fields: Partial<Step>): void;
  /**
   * Undefined for every step but the last. Ids follow positions, so taking out step 2 of 3 would
   * turn s3 into s2 and leave waits pointing at the wrong step. Nothing can wait for the last
   * step, so it can go.
   */
  onRemove: (() => void) | undefined;
}

/**
 * Keeps no state: every input reports the changed fields to the editor, which merges them into the
 * row.
 */
function StepFields({
  step: { title, kind, assignee_kind, depends_on },
  index,
  onChange,
  onRemove,
}: StepFieldsProps) {
  // Offers the steps before this one, so waits cannot form a circle. For index 2 that is s1 and
  // s2; for the first step the list is empty.
  const earlierIds = Array.from({ length: index }, (_, earlier) => stepId(earlier));
  // Takes the id out if it is there and otherwise adds it at the end, so the order is that of
  // ticking and no id appears twice.
  const toggleWait = (id: string) =>
    onChange({
      depends_on: depends_on.includes(id) ? depends_on.filter((other) => other !== id) : [...depends_on, id],
    });
  // Choosing "approval" also sets the assignee to a person, and the "For" list then leaves out the
  // agent. Both are needed: the filter alone would keep an agent that was picked earlier. The
  // first step shows neither waits nor a remove button, so a workflow keeps at least one step.
  return (
    <fieldset className="flow work-step">
      <legend className="note">Step {index + 1}</legend>
      <div className="work-fields">
        <TextField
          label="What needs to happen"
          fieldClassName="work-fields__wide"
          maxLength={MAX_TITLE_LENGTH}
          value={title}
          onChange={(event) => onChange({ title: event.target.value })}
        />
        <SelectField
          label="Type"
          value={kind}
          options={STEP_KIND_LABELS}
          onPick={(next) => onChange({ kind: next, ...(next === "approval" && { assignee_kind: "human" }) })}
        />
        <SelectField
          label="For"
          value={assignee_kind}
          options={ASSIGNEES.filter(([id]) => kind !== "approval" || id !== "agent")}
          onPick={(next) => onChange({ assignee_kind: next })}
        />
      </div>
      {index > 0 && (
        <div className="row">
          <span className="note">Waits for:</span>
          {earlierIds.map((id, earlier) => (
            <Checkbox key={id} checked={depends_on.includes(id)} onChange={() => toggleWait(id)}>
              Step {earlier + 1}
            </Checkbox>
          ))}
          {onRemove && (
            <Button small variant="quiet" onClick={onRemove}>
              Remove step {index + 1}
            </Button>
          )}
        </div>
      )}
    </fieldset>
  );
}

/**
 * Keeps the steps as keyed rows in a draft and derives the workflow to send from them on each
 * render. The submit button checks the same derived steps, so a title of blanks counts as empty.
 */
function WorkflowEditor({ projectId, onSaved }: { projectId: string; onSaved(workflow: Workflow): void }) {
  // What was saved stays in the form, for the next version.
  const [saved, setSaved] = useState(() => ({ name: "", rows: [createRow(BLANK_STEP)] }));
  // The key is the one given to WritersOnly around this editor and must stay equal to it.
  const [draft, edit, removeSent] = useFormDraft(`workflow:${projectId}`, saved);
  const { name, rows } = draft;
  const { busy, problems, save } = useEditorSave();
  // Drops rowId, which serves React and the row helpers, and gives each step its positional id.
  // The ids in depends_on were made by the same stepId, so they match without translation.
  const steps = rows.map(({ rowId: _, ...step }, index) => ({
    ...step,
    id: stepId(index),
    title: step.title.trim(),
  }));
  const workflow = { name: name.trim(), definition: { steps } };
  // A failed save leaves the draft alone and shows its problems in the form.
  const send = () =>
    save(async () => {
      const reply = await workManagementApi.saveWorkflow(projectId, workflow);
      // The sent content becomes the starting value before the draft is removed; in the other
      // order the form could fall back to its older content.
      setSaved(draft);
      removeSent(draft);
      onSaved(reply.workflow);
    });
  // Rows are keyed by rowId, and adding stops at MAX_WORKFLOW_STEPS.
  return (
    <Form label="Create a workflow" className="flow work-form" onSend={send}>
      <TextField
        label="Workflow name (saving the same name again makes a new version)"
        maxLength={80}
        value={name}
        onChange={(event) => edit({ name: event.target.value })}
      />
      {rows.map((row, index) => (
        <StepFields
          key={row.rowId}
          step={row}
          index={index}
          onChange={(fields) => edit({ rows: changeRow(rows, row.rowId, fields) })}
          onRemove={index === rows.length - 1 ? () => edit({ rows: removeRow(rows, row.rowId) }) : undefined}
        />
      ))}
      <ProblemList problems={problems} />
      <div className="row">
        <Button
          disabled={rows.length >= MAX_WORKFLOW_STEPS}
          onClick={() => edit({ rows: [...rows, createRow(BLANK_STEP)] })}
        >
          Add a step
        </Button>
        <Button
          type="submit"
          disabled={busy || name.trim() === "" || steps.some(({ title }) => title === "")}
        >
          Save workflow
        </Button>
      </div>
    </Form>
  );
}

/**
 * Leads a workflow from saved draft to published version to tasks. The status decides which button
 * a row has: a draft can be published, an active one can add its tasks, and a replaced one offers
 * neither.
 */
export function Workflows({ projectId, onNotice }: SetupSectionProps) {
  const workflows = useLoad(() => workManagementApi.listWorkflows(projectId));
  const action = useAction(workErrorMessage);

  // The version number comes from the server's reply, as the editor does not know which versions
  // exist. The reload is not awaited, so saving ends without waiting for the list.
  function showSaved({ name, version }: Workflow) {
    onNotice(`Saved "${name}" as version ${version} (a draft until you publish it).`);
    void workflows.reload();
  }
  // Reloading brings the new status into the list, which swaps the row's "Publish" button for "Add
  // its tasks".
  const publish = ({ id, name, version }: Workflow) =>
    action.run(async () => {
      await workManagementApi.publishWorkflow(id);
      onNotice(`Published "${name}" version ${version}.`);
      await workflows.reload();
    });
  // The list is not reloaded, because this adds tasks to the project and leaves the workflows as
  // they were. The number in the notice is counted from the items in the reply.
  const addTasks = ({ id, name }: Workflow) =>
    action.run(async () => {
      const { items } = await workManagementApi.instantiateWorkflow(id);
      onNotice(`Added ${items.length} tasks from "${name}". They are not assigned and nothing has started.`);
    });

  return (
    <Section
      title="Workflows"
      note="A workflow is a reusable list of steps. Using it adds the steps as tasks in this project. Approval steps always belong to a person."
    >
      <LoadError of={workflows} />
      <ActionError text={action.error} />
      {workflows.data?.length === 0 && <p className="note">No workflows yet.</p>}
      <ul className="ruled-list">
        {workflows.data?.map((workflow) => {
          const { id, name, version, status, definition } = workflow;
          return (
            <li key={id}>
              <div className="ruled-list__main">
                <strong>{name}</strong>
                <span className="note">
                  version {version}, {STATE_WORDS[status]}, {definition.steps.length} steps
                </span>
              </div>
              <WritersOnly>
                {status === "draft" && (
                  <Button
                    small
                    aria-label={`Publish ${name} version ${version}`}
                    onClick={() => publish(workflow)}
                  >
                    Publish
                  </Button>
                )}
                {status === "active" && (
                  <Button small aria-label={`Add its tasks from ${name}`} onClick={() => addTasks(workflow)}>
                    Add its tasks
                  </Button>
                )}
              </WritersOnly>
            </li>
          );
        })}
      </ul>
      <WritersOnly draft={`workflow:${projectId}`}>
        <WorkflowEditor projectId={projectId} onSaved={showSaved} />
      </WritersOnly>
    </Section>
  );
}
