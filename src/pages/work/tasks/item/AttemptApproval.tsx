/** What an attempt wants to do before it goes on, with a yes or no where the run was started. */
import type { Decision, PendingAgentApproval } from "#common/api/work/agents.ts";
import { AlertLine, useLoad } from "#ui/index.ts";
import { ApprovalCards } from "../../agents/Approvals.tsx";
import { explainAfter } from "../../agents/agentTexts.ts";
import { agentRequests } from "../../api.ts";
import { useReportedAction } from "../../parts.tsx";

export function AttemptApproval({
  attemptId,
  onError,
  onReload,
}: {
  attemptId: string;
  onError(text: string): void;
  onReload(): Promise<unknown>;
}) {
  const { data, error, reload } = useLoad(() => agentRequests.loadOverview());
  const deciding = useReportedAction(onError, explainAfter("Could not answer the run"));
  const approvals = data?.pendingApprovals.filter(({ runId }) => runId === attemptId) ?? [];

  /** The answer comes when the run has ended or asks again. The buttons stay disabled until the page shows which. */
  const decide = (approval: PendingAgentApproval, decision: Decision) =>
    deciding.run(async () => {
      try {
        await agentRequests.decide(approval, decision);
      } finally {
        await Promise.all([reload(), onReload()]);
      }
    });

  if (error)
    return <AlertLine onRetry={reload}>{explainAfter("Could not load what it asks")(error)}</AlertLine>;
  if (data && approvals.length === 0)
    return <p className="note">Whoever started the run approves its action.</p>;
  return (
    <ApprovalCards queue={{ approvals, decidingIds: deciding.busy ? [attemptId] : [], onDecision: decide }} />
  );
}
