/** The stages that a planned turn will go through, folded away until the user asks. */
import { useState } from "react";
import { cx } from "#ui/index.ts";
import type { TurnPlan } from "../../../lib/chat/messages.ts";
import "./estimates.css";

/**
 * The limit counts as risky itself: a plan at 0.01 is marked, one at 0.009 is not.
 */
const RISKY_COST_USD = 0.01;

/**
 * The rows stand in the order in which the stages are listed, each with its condition in front. A
 * plan with its options off, no attachments and a cost of 0.02 leaves two: "Route → auto" and
 * "Generate response", the latter risky. `applyPolicy` accounts for two stages, one at the start
 * and one after the response.
 */
export function buildExecutionPlanSteps(plan: TurnPlan): { label: string; risky: boolean }[] {
  const steps: [applies: boolean, label: string, risky?: boolean][] = [
    [plan.applyPolicy, "Apply policy"],
    [plan.injectContext, "Retrieve context"],
    [plan.applyMemory, "Inject memory"],
    [plan.promptEngineering, "Rewrite prompt"],
    [true, `Route → ${plan.vendorHint || "auto"}`],
    [plan.webSearch, "Web search", true],
    [plan.attachments.length > 0, `Process ${plan.attachments.length} attachment(s)`, true],
    [true, "Generate response", plan.estCostUsd >= RISKY_COST_USD],
    [plan.applyPolicy, "Redact response"],
    [plan.saveHistory, "Save to history"],
  ];
  // The condition has done its work and is dropped. Rows without a third entry count as not risky.
  // The labels differ from one another, which the list relies on when it uses them as keys.
  return steps.filter(([applies]) => applies).map(([, label, risky = false]) => ({ label, risky }));
}

export default function ExecutionPlanPreview({ plan }: { plan: TurnPlan }) {
  const [isOpen, setOpen] = useState(false);
  const steps = buildExecutionPlanSteps(plan);
  // Counted from the steps that remain, so a risky stage that doesn't apply is not announced in
  // the folded line.
  const risky = steps.filter((step) => step.risky).length;
  return (
    <div className="estimates plan-preview">
      <button
        type="button"
        className="estimates__line"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <span>
          Execution plan · {steps.length} steps
          {risky > 0 && <span className="plan-preview__risky"> · {risky} risky</span>}
        </span>
        <span>{isOpen ? "▾ hide" : "▸ show"}</span>
      </button>
      {isOpen && (
        <ol>
          {steps.map((step) => (
            <li key={step.label} className={cx(step.risky && "plan-preview__risky")}>
              {step.label}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}
