/** The outcome of a run that the user has just started. */
import type { ReactNode } from "react";
import type { AgentRun } from "#common/api/work/agents.ts";
import { Card, Notice } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";

/**
 * Shared by both tabs that start runs; the caller words the title and fills the closing note
 * through `children`.
 */
export function RunResult({ run, title, children }: { run: AgentRun; title: string; children: ReactNode }) {
  // The role "status" lets screen readers announce the result without moving the focus. Output and
  // approval notice are independent, so a run can show both or neither.
  return (
    <Card className="flow" role="status">
      <p className="heading">{title}</p>
      {run.output && <Prose text={run.output} />}
      {run.pendingApproval && (
        <Notice kind="warning">
          Waiting for your approval to {run.pendingApproval.actionName} (see Waiting for you).
        </Notice>
      )}
      <div className="note">{children}</div>
    </Card>
  );
}
