/** The actions that wait for the user's word: in the tab of their own, beside the campus, and on the page of a task. */
import type { MouseEvent } from "react";
import type { ApprovalDecisionResult, Decision, PendingAgentApproval } from "#common/api/work/agents.ts";
import { SHARE_ANSWER } from "#common/work.ts";
import { Badge, Button, Card, PaneEmptyState } from "#ui/index.ts";
import { CodeBlock, WholeText } from "../parts.tsx";

/**
 * Shows the actions that wait for approval and passes the user's answers on. The queue comes from
 * the parent and holds the waiting approvals, the runs being decided and the function that takes a
 * decision; nothing here keeps state of its own. The tab and the campus panel lay the approvals
 * out differently but share the view of the input and the pair of buttons. A decision moves the
 * focus first and then goes to the queue, whose next value redraws the list.
 */
export interface ApprovalQueue {
  approvals: readonly PendingAgentApproval[];
  /** The runs whose decision is on its way. */
  decidingIds: readonly string[];
  /**
   * Returns nothing, so the buttons learn of progress only through decidingIds.
   */
  onDecision(approval: PendingAgentApproval, decision: Decision): void;
}

/**
 * JSON.stringify answers undefined for undefined, so the callers see to it that there is a value:
 * the input falls back to an empty object, and an absent result is not printed.
 */
const asJson = (value: unknown) => JSON.stringify(value, null, 2);
/**
 * Falls back to the id only when the name is null or undefined.
 */
const nameOf = ({ agentName, agentId }: PendingAgentApproval) => agentName ?? agentId;

function DecisionButtons({ approval, queue }: { approval: PendingAgentApproval; queue: ApprovalQueue }) {
  // Goes into the spoken label of both buttons, because a list holds many that read just
  // "Approve". For an action send_mail of an agent Planner it gives "Approve send_mail for
  // Planner".
  const subject = `${approval.actionName} for ${nameOf(approval)}`;
  // Compared by run and not by approval, so two approvals of the same run are locked together
  // while either is on its way.
  const disabled = queue.decidingIds.includes(approval.runId);
  /**
   * The run goes on for minutes, and these buttons vanish. What would have the focus next is "Stop" or another
   * agent's "Approve", and another Enter would press it.
   */
  function decide({ currentTarget }: MouseEvent, decision: Decision): void {
    // Finds the nearest section or tab panel around the button. Where there is neither, the focus
    // is left alone and the decision still goes out.
    const place = currentTarget.closest<HTMLElement>('section, [role="tabpanel"]');
    // A plain container cannot take the focus. The value -1 lets a script focus it without adding
    // a stop for the Tab key.
    place?.setAttribute("tabindex", "-1");
    place?.focus({ preventScroll: true });
    // Comes last, so the focus has left the button before the queue can disable or remove it.
    queue.onDecision(approval, decision);
  }
  return (
    <div className="row">
      <Button
        small
        variant="primary"
        disabled={disabled}
        aria-label={`Approve ${subject}`}
        onClick={(event) => decide(event, "approve")}
      >
        Approve
      </Button>
      <Button
        small
        disabled={disabled}
        aria-label={`Deny ${subject}`}
        onClick={(event) => decide(event, "deny")}
      >
        Deny
      </Button>
    </div>
  );
}

/** What the user says yes or no to, in full. */
function ApprovedInput({ actionName, arguments: input = {} }: PendingAgentApproval) {
  // An answer to be shared is shown as plain text, since that is what the team will read. Other
  // actions show their whole input as indented JSON.
  return <WholeText text={actionName === SHARE_ANSWER ? String(input.answer) : asJson(input)} />;
}

/**
 * Gives one card per approval and nothing for an empty queue, so a message for that case is up to
 * the caller.
 */
export const ApprovalCards = ({ queue }: { queue: ApprovalQueue }) =>
  queue.approvals.map((approval) => (
    <Card key={approval.approvalId} className="flow">
      <p>
        {approval.actionName === SHARE_ANSWER ? (
          <>
            {nameOf(approval)} has looked into your memory for this answer. Your team reads it if you approve.
          </>
        ) : (
          <>
            {nameOf(approval)} wants to <code>{approval.actionName}</code>
          </>
        )}
      </p>
      {approval.title && (
        <p className="note" dir="auto">
          {approval.title}
        </p>
      )}
      <ApprovedInput {...approval} />
      <DecisionButtons approval={approval} queue={queue} />
    </Card>
  ));

export function ApprovalsTab({
  queue,
  result,
}: {
  queue: ApprovalQueue;
  /**
   * Undefined while there is no outcome to show. Otherwise it stands above the approvals still
   * waiting, and a result of 0, false or an empty text is printed too, because only null and
   * undefined are left out.
   */
  result: ApprovalDecisionResult | undefined;
}) {
  return (
    <>
      {result && (
        <div className="flow" role="status">
          <p>
            {result.actionName}: {result.status}
          </p>
          {result.actionResult != null && <CodeBlock>{asJson(result.actionResult)}</CodeBlock>}
        </div>
      )}
      {queue.approvals.length === 0 && (
        <PaneEmptyState text="Nothing is waiting for you. When an agent wants to save, send or spend something, it stops here and asks first." />
      )}
      <ApprovalCards queue={queue} />
    </>
  );
}

/**
 * The compact layout. Its section element is also where the focus lands after a decision. The note
 * under each action skips missing parts, as in "Planner · Weekly report · sends mail", and the
 * input is shown only when it has at least one key.
 */
export function CampusApprovals({ queue }: { queue: ApprovalQueue }) {
  return (
    <section className="flow" aria-label="Waiting for your approval">
      <h2 className="heading">
        Waiting for your approval{" "}
        <Badge tone={queue.approvals.length > 0 ? "warning" : undefined}>{queue.approvals.length}</Badge>
      </h2>
      {queue.approvals.length === 0 && <p className="note">Nothing needs your approval.</p>}
      {queue.approvals.map((approval) => (
        <div key={approval.approvalId} className="flow">
          <div>
            <p>{approval.actionName}</p>
            <p className="note">
              {[nameOf(approval), approval.title, approval.sideEffects?.join(", ")]
                .filter(Boolean)
                .join(" · ")}
            </p>
          </div>
          {Object.keys(approval.arguments ?? {}).length > 0 && <ApprovedInput {...approval} />}
          <DecisionButtons approval={approval} queue={queue} />
        </div>
      ))}
    </section>
  );
}
