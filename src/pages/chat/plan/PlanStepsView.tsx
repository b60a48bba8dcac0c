/** A plan that a reply proposes, as a checklist that can be edited and, given a runner, run. */

import { ChevronDown, ChevronRight, CircleX, LoaderCircle, Square, SquareCheck, X } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, Button, Chip, IconButton, LinkButton } from "#ui/index.ts";
import { loadPlanExecutionMode, SIDE_EFFECT_LABELS } from "./approval.ts";
import { type PendingApproval, type PlanStep, type StepRunner, usePlanRun } from "./usePlanRun.ts";
import "./plan.css";

export interface PlanStepsViewProps {
  /** Read once, when the card first shows. */
  steps: readonly unknown[];
  /**
   * Without a runner "Run all" is disabled, but steps can still be edited, skipped and restored.
   */
  onRunSteps?: StepRunner | undefined;
  /**
   * Without this handler the "Skip" button shows but is disabled; the same goes for `onReplan` and
   * its button.
   */
  onSkip?: (() => void) | undefined;
  onReplan?: (() => void) | undefined;
  /**
   * Takes precedence over the stored mode, but not over the per-step switch on the card.
   */
  planExecutionMode?: string | undefined;
}

/**
 * The card holds only view state; the steps, the run and the open approval live in `usePlanRun`. A
 * click on "Run all" starts the loop there, which publishes an approval when it needs one; the row
 * with the same step id shows it, and the answer goes back through `decide`.
 */
export default function PlanStepsView({
  steps,
  onRunSteps,
  onSkip,
  onReplan,
  planExecutionMode,
}: PlanStepsViewProps) {
  // Editing also needs the run to stand still: the rows get `onEdit` only while nothing is
  // running, since a run works on the texts it started with.
  const [editing, setEditing] = useState(false);
  // An override for this card alone, which is not stored. Switching it off returns to the mode
  // from the prop or the store.
  const [perStep, setPerStep] = useState(false);
  // Collapsing unmounts the rows, so an approval card is hidden while the run goes on waiting for
  // its answer, and opened outputs are closed again.
  const [collapsed, setCollapsed] = useState(false);
  // Worked out on each render, so a switch during a run reaches the hook at once. With the switch
  // off and no prop, the stored mode applies, or "smart" if nothing is stored.
  const mode = perStep ? "per-step" : (planExecutionMode ?? loadPlanExecutionMode());
  const plan = usePlanRun(steps, mode, onRunSteps);
  const toggleLabel = collapsed ? "Expand" : "Collapse";

  return (
    <div className="reply-panel">
      <div className="reply-panel__row">
        <h3 className="heading">Plan ({plan.steps.length} steps)</h3>
        <Badge>{mode === "auto-approve" ? "auto" : mode}</Badge>
        <span className="reply__end">
          <Chip checked={editing} onClick={() => setEditing(!editing)}>
            Edit
          </Chip>
          <Button
            small
            disabled={!onRunSteps || plan.running}
            title={onRunSteps ? undefined : "Steps can't be run from the chat."}
            onClick={plan.runAll}
          >
            Run all
          </Button>
          <Button variant="quiet" small disabled={!onSkip} onClick={() => onSkip?.()}>
            Skip
          </Button>
          <IconButton
            label={toggleLabel}
            title={toggleLabel}
            icon={collapsed ? ChevronRight : ChevronDown}
            onClick={() => setCollapsed(!collapsed)}
          />
        </span>
      </div>
      {!collapsed && (
        <>
          <ol>
            {plan.steps.map((step) => (
              <PlanStepRow
                key={step.id}
                step={step}
                approval={plan.approval?.stepId === step.id ? plan.approval : undefined}
                onEdit={editing && !plan.running ? (text) => plan.edit(step.id, text) : undefined}
                onToggle={() => plan.toggle(step)}
              />
            ))}
          </ol>
          <div className="reply-panel__row">
            <Button
              variant="quiet"
              small
              title="Request a revised plan"
              disabled={!onReplan}
              onClick={() => onReplan?.()}
            >
              ⟳ Re-plan
            </Button>
            <Button
              variant="quiet"
              small
              title="Override: pause for approval between each step"
              onClick={() => setPerStep(!perStep)}
            >
              {perStep ? <span className="reply__warning">⋯ Per-step on</span> : "⋯ Per-step off"}
            </Button>
          </div>
          {plan.steps.every(({ state }) => state === "done") && <p role="status">All steps complete.</p>}
        </>
      )}
    </div>
  );
}

/**
 * Needs an entry for each `StepState`, because the row looks its icon up by the step's state.
 */
const PLAN_STEP_STATES = {
  pending: Square,
  running: LoaderCircle,
  done: SquareCheck,
  skipped: CircleX,
  failed: X,
};

function PlanStepRow({
  step,
  approval,
  onEdit,
  onToggle,
}: {
  step: PlanStep;
  /**
   * Set only on the row whose step the run is waiting for, so at most one card is open.
   */
  approval: PendingApproval | undefined;
  /** Given, the text is a field. */
  onEdit: ((text: string) => void) | undefined;
  /**
   * Skips the step, or makes a skipped one pending again. During a run the hook ignores the call.
   */
  onToggle(): void;
}) {
  // Each row remembers this for itself, so several outputs can be open at once.
  const [showsOutput, setShowsOutput] = useState(false);
  // Ids count from 0, so id 0 is read out as "Step 1". The name labels the state button and, while
  // editing, the text field.
  const name = `Step ${step.id + 1}`;
  return (
    <li className={`plan-step plan-step--${step.state}`}>
      <IconButton
        label={`${name}: ${step.state}`}
        icon={PLAN_STEP_STATES[step.state]}
        disabled={step.state === "running" || step.state === "failed"}
        onClick={onToggle}
      />
      <div className="reply-panel__row">
        {onEdit ? (
          <input
            className="input"
            aria-label={name}
            value={step.text}
            onChange={(event) => onEdit(event.target.value)}
          />
        ) : (
          <>
            <span className="plan-step__text">{step.text}</span>
            {step.modified && <Badge>modified</Badge>}
          </>
        )}
        {step.vendor && <span className="note">{vendorLabel(step.vendor)}</span>}
        {step.output && (
          <LinkButton
            title="Toggle step output"
            aria-expanded={showsOutput}
            onClick={() => setShowsOutput(!showsOutput)}
          >
            {showsOutput ? "↑ Hide" : "↓ Output"}
          </LinkButton>
        )}
      </div>
      {showsOutput && <p className="reply-excerpt reply-text">{step.output}</p>}
      {approval && <StepApprovalCard text={step.text} {...approval} />}
    </li>
  );
}

/** "Approve" takes the focus, so Enter approves. Enter anywhere else must never set off a step that deletes. */
function StepApprovalCard({ text, sideEffect, decide }: PendingApproval & { text: string }) {
  // Used in the question and, with an "s" added, in the button for the whole kind: "write" gives
  // "Approve all writes". Steps of kind "unknown" or "idempotent-read" get no such button and have
  // to be approved one by one.
  const kind = SIDE_EFFECT_LABELS[sideEffect];
  // Sits on the fieldset, so Escape rejects whichever of the card's buttons has the focus.
  const rejectOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    // Keeps handlers of elements further out from also acting on this Escape.
    event.stopPropagation();
    decide("reject");
  };
  // React applies `autoFocus` only when the button mounts, so what counts is whether the user is
  // typing when the card appears; later renders do not move the focus.
  return (
    <fieldset className="plan-approval" onKeyDown={rejectOnEscape}>
      <legend className="heading">Approve this {kind}?</legend>
      <p className="plan-approval__text">{text}</p>
      <div className="reply-panel__row">
        <Button variant="primary" small autoFocus={!isTyping()} onClick={() => decide("approve")}>
          Approve
        </Button>
        <Button small onClick={() => decide("reject")}>
          Reject
        </Button>
        {(sideEffect === "write" || sideEffect === "network-call") && (
          <Button small onClick={() => decide("approve-all")}>
            Approve all {kind}s
          </Button>
        )}
      </div>
    </fieldset>
  );
}

/** Taking the focus from the composer would turn the Enter that sends a message into an approval. */
const isTyping = () => document.activeElement?.matches("input, textarea") ?? false;
