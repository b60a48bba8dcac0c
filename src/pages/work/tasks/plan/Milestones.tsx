/** The progress of milestones and cycles, and the form that gives one its dates. */
import { type ChangeEvent, useState } from "react";
import type { WorkMilestone, WorkPlan } from "#common/api/work/tasks.ts";
import { Button, TextField, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { useFormDraft } from "../../../../lib/drafts/useDraft.ts";
import { workManagementApi } from "../../api.ts";
import { DayField, Form, Section, SelectField } from "../../parts.tsx";
import { useMayWrite, WritersOnly } from "../../WritersOnly.tsx";
import { explainStatus, workErrorMessage } from "../workItems.ts";
import { formatDueDate } from "./timeline.ts";

/**
 * Shows a plan's milestones and cycles with their share of finished tasks, and gives writers a
 * form for dates and a button for removal. The list is drawn from the plan passed in, while the
 * form keeps its typed values in a draft per project. A save or a removal goes to the service
 * first and then calls `onChanged`, so the parent can bring a new plan. `KINDS` feeds both the
 * list and the type picker.
 */
const KINDS = [
  ["milestone", "Milestone"],
  ["cycle", "Cycle"],
] as const;
const EMPTY_FIELDS = { kind: "milestone" as WorkMilestone["kind"], name: "", starts: "", due: "" };

/**
 * Turns 2025-03-04 into 2025-03-04T00:00:00.000Z. An empty field gives null, which lets `save`
 * fall through to the stored date.
 */
const startOfDay = (day: string) => (day ? `${day}T00:00:00.000Z` : null);

interface MilestonesProps {
  projectId: string;
  onChanged(): Promise<void>;
}

function MilestoneForm({ projectId, onChanged }: MilestonesProps) {
  // The type stays after a save, for the next one, whose draft names it.
  const [initial, setInitial] = useState(EMPTY_FIELDS);
  // `Milestones` hands the same draft name to `WritersOnly`, so the two must change together.
  const [fields, change, removeSent] = useFormDraft(`milestone:${projectId}`, initial);
  const saving = useAction(
    explainStatus(400, "Check the name and make sure the start is not after the due date."),
  );
  // The type travels with each typed field, because `initial` is component state and starts at
  // milestone again on the next mount.
  const bind = (key: "name" | "starts" | "due") => ({
    value: fields[key],
    onChange: (event: ChangeEvent<HTMLInputElement>) =>
      change({ kind: fields.kind, [key]: event.target.value }),
  });
  const save = () =>
    saving.run(async () => {
      const [kind, name] = [fields.kind, fields.name.trim()];
      // The stored group is read first because a save sends both dates. If only a start is typed
      // for a group due 1 May, the stored due date is sent back with it; a new group gets null
      // instead. The match needs the same type and the exact trimmed name, including case.
      const { milestones } = await workManagementApi.listMilestones(projectId);
      const stored = milestones.find((group) => group.kind === kind && group.name === name);
      await workManagementApi.saveMilestone(projectId, {
        kind,
        name,
        starts_at: startOfDay(fields.starts) ?? stored?.starts_at ?? null,
        due_at: startOfDay(fields.due) ?? stored?.due_at ?? null,
      });
      setInitial({ ...EMPTY_FIELDS, kind });
      // `fields` is what this run of `save` captured, thus the values that were sent.
      removeSent(fields);
      await onChanged();
    });
  return (
    <Form label="Add or update a milestone or cycle" onSend={save}>
      <SelectField label="Type" value={fields.kind} options={KINDS} onPick={(kind) => change({ kind })} />
      <TextField label="Name" maxLength={80} {...bind("name")} />
      <DayField label="Starts" {...bind("starts")} />
      <DayField label="Due" {...bind("due")} />
      <Button type="submit" disabled={fields.name.trim() === ""}>
        Save
      </Button>
      <ActionError text={saving.error} />
    </Form>
  );
}

export function Milestones({ plan, projectId, onChanged }: MilestonesProps & { plan: WorkPlan }) {
  const removing = useAction(workErrorMessage);
  const mayWrite = useMayWrite();
  // The plan's lists are reached by adding an s to the type, so a new entry in `KINDS` needs such
  // a list in the plan. Milestones come before cycles. A group without an `id` gets no Remove
  // button, and rows are therefore keyed by type and name.
  const groups = KINDS.flatMap(([kind, word]) => plan[`${kind}s`].map((group) => ({ ...group, kind, word })));
  return (
    <Section
      title="Milestones and cycles"
      note={
        mayWrite &&
        "Add the label milestone:Name or cycle:Name to a task to group it, then give the group dates here. A date that you leave empty stays as it is."
      }
    >
      {groups.length === 0 && !mayWrite && <p className="note">No milestones or cycles yet.</p>}
      <ul className="ruled-list">
        {groups.map(({ id, kind, word, name, done, total, due_at }) => (
          <li key={`${kind} ${name}`}>
            <p className="ruled-list__main">
              {word} {name}: {done} of {total} done{due_at && `, due ${formatDueDate(due_at)}`}
            </p>
            {id && mayWrite && (
              <Button
                small
                variant="quiet"
                aria-label={`Remove the ${kind} ${name}`}
                onClick={() => removing.run(() => workManagementApi.deleteMilestone(id).then(onChanged))}
              >
                Remove
              </Button>
            )}
          </li>
        ))}
      </ul>
      <ActionError text={removing.error} />
      <WritersOnly draft={`milestone:${projectId}`}>
        <MilestoneForm projectId={projectId} onChanged={onChanged} />
      </WritersOnly>
    </Section>
  );
}
