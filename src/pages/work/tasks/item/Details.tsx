/** A task's fields as text, for who may not change them. */
import type { WorkItem } from "#common/api/work/tasks.ts";
import { Section } from "../../parts.tsx";
import { formatDueDate } from "../plan/timeline.ts";
import { labelOf, WORK_PRIORITIES } from "../workItems.ts";
import { FIELD_LABELS } from "./DetailsForm.tsx";

/**
 * Draws a task's fields without any controls. Short facts are joined into the section's note, and
 * the longer texts follow below it, the acceptance criteria just when there are some.
 */
export function Details({ item }: { item: WorkItem }) {
  const { description, acceptance_criteria, priority, due_at, assignment, labels } = item;
  // Entries that do not apply are false or empty and are filtered out before joining. A human
  // assignment without a `ref` fails both tests and leaves no fact, as does a kind other than
  // human or agent.
  const facts = [
    `${labelOf(WORK_PRIORITIES, priority)} priority`,
    due_at && `due ${formatDueDate(due_at)}`,
    assignment?.kind === "human" && assignment.ref
      ? `assigned to ${assignment.ref}`
      : assignment?.kind === "agent" && "assigned to an agent",
    labels.length > 0 && `labels: ${labels.join(", ")}`,
  ];
  return (
    <Section title="Details" note={facts.filter(Boolean).join(" · ")}>
      <p className="work-text">{description || "No description yet."}</p>
      {acceptance_criteria && (
        <>
          <h3 className="heading">{FIELD_LABELS.acceptance_criteria}</h3>
          <p className="work-text">{acceptance_criteria}</p>
        </>
      )}
    </Section>
  );
}
