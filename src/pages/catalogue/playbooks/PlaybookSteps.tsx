/** A playbook's steps in their order, with the ways to add, move and remove one. */
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { useState } from "react";
import type { PlaybookStep } from "#common/api/rules.ts";
import { Badge, Button, CardHeader, IconButton } from "#ui/index.ts";
import { AddStepDialog, STEP_KIND_LABELS, type StepChoice } from "./dialogs.tsx";

/**
 * Identifies a step by kind and id together, so a policy and a persona with the same id remain two
 * steps. It serves as the React key and as the test for duplicates, which is why a step may occur
 * just once.
 */
const keyOf = ({ kind, ref_id }: StepChoice) => `${kind} ${ref_id}`;
/**
 * Makes `order` equal to the position, from 0. It copies the steps, so those in the props stay
 * unchanged.
 */
const renumber = (steps: readonly PlaybookStep[]) => steps.map((step, order) => ({ ...step, order }));

export function PlaybookSteps({
  steps,
  silent = [],
  onChange,
}: {
  steps: readonly PlaybookStep[];
  /** The `ref_id`s of steps that had nothing to tell when the playbook was loaded. */
  silent?: readonly string[] | undefined;
  /**
   * Gets the whole new list, already renumbered. The component keeps no list of its own, so a
   * change shows once the parent passes it back.
   */
  onChange(steps: PlaybookStep[]): void;
}) {
  const [isAdding, setIsAdding] = useState(false);
  // `to` counts in the list without the moved step. Moving A down in A, B, C passes 1: taking A
  // out leaves B, C, and putting it in at 1 gives B, A, C. The step is found by identity, so it
  // has to come from the current `steps`.
  const move = (step: PlaybookStep, to: number) =>
    onChange(renumber(steps.filter((other) => other !== step).toSpliced(to, 0, step)));
  // Closes the dialog first, whether or not the choice is new.
  function add(choice: StepChoice) {
    setIsAdding(false);
    // A step that is already in the list is passed over without calling `onChange`.
    if (!steps.some((step) => keyOf(step) === keyOf(choice)))
      onChange(renumber([...steps, { ...choice, order: steps.length }]));
  }
  return (
    <div className="flow">
      <CardHeader
        level={2}
        title={`Steps (${steps.length})`}
        actions={
          <Button small onClick={() => setIsAdding(true)}>
            + Add step
          </Button>
        }
      />
      {steps.length === 0 && (
        <p className="note">No steps yet. Click "Add step" to reference a policy, guideline, or persona.</p>
      )}
      <ol className="ruled-list">
        {steps.map((step, at) => (
          <li key={keyOf(step)}>
            <IconButton
              icon={ChevronUp}
              label="Move step up"
              disabled={at === 0}
              onClick={() => move(step, at - 1)}
            />
            <span className="number">{at + 1}</span>
            <IconButton
              icon={ChevronDown}
              label="Move step down"
              disabled={at === steps.length - 1}
              onClick={() => move(step, at + 1)}
            />
            <Badge>{STEP_KIND_LABELS[step.kind]}</Badge>
            <div className="ruled-list__main">
              <strong>{step.name || step.ref_id}</strong>
              {silent.includes(step.ref_id) && <Badge tone="warning">Deleted or switched off</Badge>}
              {step.note && <em className="note">{step.note}</em>}
            </div>
            <IconButton
              icon={X}
              label="Remove step"
              onClick={() => onChange(renumber(steps.toSpliced(at, 1)))}
            />
          </li>
        ))}
      </ol>
      {isAdding && <AddStepDialog onAdd={add} onClose={() => setIsAdding(false)} />}
    </div>
  );
}
