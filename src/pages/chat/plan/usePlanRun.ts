/** The steps of a plan, and running them one after the other with the user's approval. */
import { useRef, useState } from "react";
import { errorText } from "#ui/index.ts";
import { classifyStepSideEffect, type StepSideEffect, stepNeedsApproval } from "./approval.ts";

/**
 * A run takes a step from "pending" through "running" to "done", "failed" or, if rejected,
 * "skipped".
 */
export type StepState = "pending" | "running" | "done" | "skipped" | "failed";

export interface PlanStep {
  /**
   * The step's place in the input, from 0. Updates and approvals find the step by it.
   */
  id: number;
  text: string;
  state: StepState;
  vendor: string | null;
  tools: string[];
  output: string | null;
  modified: boolean;
}

/**
 * The result is kept as text, with null or undefined as an empty one; a rejected promise marks the
 * step as failed.
 */
export type StepRunner = (step: PlanStep) => Promise<unknown>;
export type Decision = "approve" | "approve-all" | "reject";

export interface PendingApproval {
  stepId: number;
  sideEffect: StepSideEffect;
  /**
   * Resolves the promise that the run is waiting on, so only the first call counts.
   */
  decide(decision: Decision): void;
}

/** A step arrives as a text, or as `{text, vendor, tools}`. */
function toPlanStep(input: unknown, id: number): PlanStep {
  // Null or undefined becomes a step with an empty text instead of throwing.
  const { text, vendor, tools } = (
    typeof input === "string" ? { text: input } : (input ?? {})
  ) as Partial<PlanStep>;
  return {
    id,
    text: String(text ?? ""),
    vendor: vendor ?? null,
    tools: Array.isArray(tools) ? tools : [],
    state: "pending",
    output: null,
    modified: false,
  };
}

export function usePlanRun(input: readonly unknown[], mode: string, runStep: StepRunner | undefined) {
  const [steps, setSteps] = useState(() => input.map(toPlanStep));
  const [running, setRunning] = useState(false);
  const [approval, setApproval] = useState<PendingApproval>();
  /** Switching per-step approval on during a run holds for the steps that are still to come. */
  const currentMode = useRef(mode);
  // `runAll` keeps the variables of the render it was started in, so it would never see a new
  // `mode` except through this ref.
  currentMode.current = mode;

  // Builds on the latest state, because a run outlasts many renders and its own `steps` soon grows
  // old.
  const update = (id: number, change: Partial<PlanStep>) =>
    setSteps((before) => before.map((step) => (step.id === id ? { ...step, ...change } : step)));

  async function isApproved(step: PlanStep, approvedForRun: Set<StepSideEffect>): Promise<boolean> {
    const sideEffect = classifyStepSideEffect(step);
    // "Approve all" covers its kind even in per-step mode.
    if (!stepNeedsApproval(currentMode.current, sideEffect) || approvedForRun.has(sideEffect)) return true;
    const decision = await new Promise<Decision>((decide) =>
      setApproval({ stepId: step.id, sideEffect, decide }),
    );
    setApproval(undefined);
    if (decision === "approve-all") approvedForRun.add(sideEffect);
    return decision !== "reject";
  }

  async function runAll(): Promise<void> {
    if (running || !runStep) return;
    setRunning(true);
    // Made anew for each run, so "Approve all" does not carry over to the next.
    const approvedForRun = new Set<StepSideEffect>();
    // The list is fixed at the start; edits and toggles are held back meanwhile, as they would not
    // reach it.
    for (const step of steps.filter(({ state }) => state === "pending")) {
      update(step.id, { state: "running" });
      if (!(await isApproved(step, approvedForRun))) {
        update(step.id, { state: "skipped" });
        continue;
      }
      try {
        update(step.id, { state: "done", output: String((await runStep(step)) ?? "") });
      } catch (failure) {
        update(step.id, { state: "failed", output: errorText(failure, "Failed") });
        break;
      }
    }
    // After a failure this skips the steps that were not reached; after a full run none is left
    // pending.
    setSteps((before) =>
      before.map((step) => (step.state === "pending" ? { ...step, state: "skipped" } : step)),
    );
    setRunning(false);
  }

  return {
    steps,
    running,
    approval,
    runAll,
    edit: (id: number, text: string) => update(id, { text, modified: true }),
    // A step that is done goes to "skipped" first and to "pending" with a second click, after
    // which it can run again.
    toggle({ id, state }: PlanStep) {
      if (!running) update(id, { state: state === "skipped" ? "pending" : "skipped" });
    },
  };
}
