/** Runs a task: the choice of a model, the estimate, the attempts and the acceptance of the result. */
import { useState } from "react";
import { Link } from "react-router";
import type {
  ExecutionPolicy,
  WorkComment,
  WorkItem,
  WorkItemDetails,
  WorkQuote,
} from "#common/api/work/tasks.ts";
import { COMPUTER_RESULT, isActiveExecution } from "#common/work.ts";
import { Button, Notice, TextField, useLatest, useLoad, usePoll } from "#ui/index.ts";
import { askDesktopWindow, isInDesktopWindow } from "../../../../lib/desktopWindow.ts";
import { randomId } from "../../../../lib/randomId.ts";
import { agentRequests, workManagementApi } from "../../api.ts";
import { formatDollars, Section, SelectField, useReportedAction } from "../../parts.tsx";
import { useMayWrite, WritersOnly } from "../../WritersOnly.tsx";
import {
  EXECUTION_STATUS_LABELS,
  explainNoEstimate,
  formatExecutionCost,
  labelOf,
  workErrorMessage,
} from "../workItems.ts";
import { AttemptApproval } from "./AttemptApproval.tsx";
import { writeTaskGoal } from "./taskGoal.ts";

/**
 * Draws what a writer needs to run a task, and for everybody its attempts. Estimating, starting
 * and running on this computer each save the open edits first and stop if that fails. The details
 * and comments come from the parent, so progress shows up through `onReload`, which is called
 * after a start and at intervals while an attempt is active. The buttons for accepting and
 * reopening appear by the task's status and leave the work to the parent.
 */
const MODEL_MODES = [
  ["auto", "Automatic (Corvane picks)"],
  ["pinned", "Choose a specific model"],
] as const;

/**
 * Shows what the service estimated. An empty quote is a valid input and leads to the first notice,
 * so the user learns that an answer came without figures.
 */
function WorkQuoteSummary({ quote }: { quote: WorkQuote }) {
  // The limit may come under either of two names, and `cap` wins. Anything that is not a number
  // becomes undefined.
  const [low, high, cap] = [quote.low, quote.high, quote.cap ?? quote.capUsd].map((amount) =>
    typeof amount === "number" ? formatDollars(amount) : undefined,
  );
  // Tests the formatted texts, not the amounts, so a figure of 0 does not pass for a missing one.
  if (!low && !high && !cap)
    return (
      <Notice role="status">
        No estimate was returned for this task. You can still start it; the final cost is shown after it runs.
      </Notice>
    );
  return (
    <Notice role="status">
      {(low || high) && (
        <p>
          Estimated cost: {low ?? "unknown"} to {high ?? "unknown"}
        </p>
      )}
      {cap && <p>Spending limit that will be enforced: {cap}</p>}
      <ul className="work-bullets">
        {quote.assumptions?.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    </Notice>
  );
}

interface WorkRunPanelProps {
  details: WorkItemDetails;
  /** Those of its runs say why one has failed. An agent on this computer reads them all. */
  comments: readonly WorkComment[];
  /**
   * While edits are being saved, estimating and both ways of starting are disabled.
   */
  isSaving: boolean;
  /** A run reads the task as it is saved. Answers that one, or undefined when the edits could not be saved. */
  saveEdits(): Promise<WorkItem | undefined>;
  onError(text: string): void;
  onNotice(text: string): void;
  /**
   * Has to bring fresh details and comments: the list of attempts, the start key and the end of
   * the polling all depend on them.
   */
  onReload(): Promise<unknown>;
  onAccept(): void;
  /** For what was accepted by mistake, or turns out to be wrong. */
  onReopen(): void;
}

/** Said before a start that could only fail. */
function NoModelNotice() {
  const { data } = useLoad(() => agentRequests.loadOverview());
  // Before the load has answered, or without data after a failure, the length is undefined and not
  // 0, so no warning appears. It takes a loaded and empty list to show it.
  if (data?.availableVendors.length !== 0) return null;
  return (
    <Notice kind="warning" action={<Link to="/app/vendors">Add API key</Link>}>
      Your account has no model that could run this task.
      {isInDesktopWindow() &&
        " The keys of this window stay on this computer: “Run on this computer” uses them."}
    </Notice>
  );
}

const FOLLOW_MS = 2_000;

/** Shown while an attempt is under way, so that its end appears by itself. */
function AttemptFollower({ onReload }: Pick<WorkRunPanelProps, "onReload">) {
  // A component of its own because a hook can't be called conditionally: the panel starts the
  // polling by mounting this and ends it by unmounting. The reload's result is dropped.
  usePoll(async () => void (await onReload()), FOLLOW_MS);
  return null;
}

export function WorkRunPanel({
  details,
  comments,
  isSaving,
  saveEdits,
  onError,
  onNotice,
  onReload,
  onAccept,
  onReopen,
}: WorkRunPanelProps) {
  const { item, open_blockers: blockers, executions } = details;
  // The name survives a switch to "auto" and is back in the field when the user returns to
  // "pinned".
  const [model, setModel] = useState({ mode: "auto", name: "" });
  // Undefined means that there is no estimate to show; an empty object means that one was asked
  // for and came back without figures.
  const [quote, setQuote] = useState<WorkQuote>();
  // Made once per mount. With no attempts yet the key ends in "-0", and a second try before the
  // list has grown sends that same key. Once one attempt is in the list, the key ends in "-1" and
  // means a new start.
  const [panelId] = useState(randomId);
  /** Stays until another attempt is seen here, so that the service recognises a repeated start. */
  const startKey = `${panelId}-${executions.length}`;
  /** The agent's result comes as a comment, at any time. */
  const [ranHere, setRanHere] = useState(false);
  // Each call opens a new turn and returns a check of whether that turn is still the newest.
  const beginQuote = useLatest();
  const estimating = useReportedAction(onError, explainNoEstimate);
  const starting = useReportedAction(onError, workErrorMessage);
  const following = useReportedAction(onError, workErrorMessage);
  const handingOver = useReportedAction(onError, workErrorMessage);

  const mayWrite = useMayWrite();
  const modelRef = model.name.trim();
  // "pinned" without a name is sent as "auto", so a blank or half-made choice does not reach the
  // service.
  const policy: ExecutionPolicy =
    model.mode === "pinned" && modelRef ? { modelSelection: "pinned", modelRef } : { modelSelection: "auto" };
  // An estimate holds for one choice of model, so any change removes the one shown.
  function changeModel(change: Partial<typeof model>) {
    setModel({ ...model, ...change });
    setQuote(undefined);
    // Opens a new turn without using it, which outdates a reply still under way for the former
    // choice.
    beginQuote();
  }
  const estimate = () =>
    estimating.run(async () => {
      // Taken before the first await. Taken later, it would miss a change of model made while the
      // edits were being saved.
      const isNewest = beginQuote();
      setQuote(undefined);
      // Undefined means that the edits could not be saved, and an estimate would then be for
      // another text than the one on screen.
      if (!(await saveEdits())) return;
      const reply = await workManagementApi.quote(item.id, policy);
      // Drops a reply that is no longer the newest. A missing quote becomes an empty object, so
      // that the summary still appears and says so.
      if (isNewest()) setQuote(reply.quote ?? {});
    });
  const start = () =>
    starting.run(async () => {
      if (!(await saveEdits())) return;
      // Clears the former notice, which would otherwise stand beside an error from this start.
      onNotice("");
      await workManagementApi.execute(item.id, policy, startKey);
      onNotice("Started. Its progress shows under Attempts.");
      // Brings the new attempt into the list, which starts the follower and moves the start key
      // on.
      await onReload();
    });
  /** The window asks first, and shows how the agent gets on. */
  const runHere = () =>
    handingOver.run(async () => {
      // The saved task is used from here on, because `item` is still the one from before the
      // edits.
      const saved = await saveEdits();
      if (!saved) return;
      const { assignment } = saved;
      // The agents are loaded just for a task that is assigned to one.
      const agents = assignment?.kind === "agent" ? await agentRequests.listSaved() : [];
      // Stays undefined when nobody or a person is assigned, or when the agent is not among the
      // user's own. The goal is then written without instructions.
      const instructions = agents.find(({ id }) => id === assignment?.ref)?.instructions;
      // Not set back to false anywhere in the panel, so the polling goes on until the panel is
      // closed, since this run is not among the attempts.
      setRanHere(true);
      askDesktopWindow({
        type: "run-task",
        projectId: saved.project_id,
        workItemId: saved.id,
        title: saved.title,
        goal: writeTaskGoal({ ...details, item: saved }, comments, instructions),
        ...(policy.modelSelection === "pinned" && { model: policy.modelRef }),
      });
    });
  // Asks the service about this one attempt first and reloads the page's data afterwards, so that
  // the list shows the answer.
  const refresh = (attemptId: string) =>
    following.run(() => workManagementApi.refresh(item.id, attemptId).then(onReload));
  // The request does not wait for the end of the run. While the attempt counts as active, the
  // follower keeps loading and shows when it is over.
  const stop = (attemptId: string) =>
    following.run(async () => {
      await workManagementApi.stop(item.id, attemptId);
      onNotice("Stop requested. Refresh to confirm it stopped.");
    });

  // Needs the task alone and no attempt id, because work on a computer is shown by a flag of the
  // details and not by an entry in `executions`.
  const stopOnComputer = () => following.run(() => workManagementApi.stopOnComputer(item.id));

  // One completed attempt is enough, even if a later one failed. It decides which text stands
  // above the accept button.
  const hasResult = executions.some(({ execution_status }) => execution_status === "completed");
  // Recognised by how the comment begins. It matters when there are no attempts, where it replaces
  // the text that the task has not been run.
  const hasComputerResult = comments.some(({ body }) => body.startsWith(COMPUTER_RESULT));
  // Holds back both ways of starting: during a save, behind an open blocker and for a task that is
  // done. An active attempt holds back "Start" in addition.
  const mustWait = isSaving || blockers.length > 0 || item.business_status === "done";
  // Disables "Start" and keeps the follower mounted. Once no attempt is active, the polling ends
  // unless the task was also handed to this computer.
  const isActive = executions.some(({ execution_status }) => isActiveExecution(execution_status));
  return (
    <Section title={mayWrite ? "Run this task" : "Runs of this task"}>
      <WritersOnly>
        <NoModelNotice />
        <div className="work-fields work-form">
          <SelectField
            label="Model"
            value={model.mode}
            options={MODEL_MODES}
            onPick={(mode) => changeModel({ mode })}
          />
          {model.mode === "pinned" && (
            <TextField
              label="Model name"
              value={model.name}
              onChange={(event) => changeModel({ name: event.target.value })}
            />
          )}
          <Button busy={estimating.busy && "Estimating…"} disabled={isSaving} onClick={estimate}>
            Estimate cost
          </Button>
          <Button
            variant="send"
            busy={starting.busy && "Starting…"}
            disabled={mustWait || isActive}
            onClick={start}
          >
            Start
          </Button>
          {isInDesktopWindow() && (
            <Button disabled={mustWait} onClick={runHere}>
              Run on this computer
            </Button>
          )}
        </div>
        {quote && <WorkQuoteSummary quote={quote} />}
        {quote && isInDesktopWindow() && (
          <p className="note">
            This holds for “Start”. “Run on this computer” has no spending limit of its own, and can take more
            steps.
          </p>
        )}
        {details.is_team_task && (
          <p className="note">
            Your team reads the answer as a comment. If the run looks into your memory, you read it first.
          </p>
        )}
      </WritersOnly>
      {mayWrite && blockers.length > 0 && (
        <p className="note">Start is available once the tasks above are done.</p>
      )}
      {(isActive || ranHere) && <AttemptFollower onReload={onReload} />}
      <h3 className="heading">Attempts</h3>
      {executions.length === 0 && !details.is_on_computer && (
        <p className="note">
          {hasComputerResult
            ? "An agent on a computer has done this task. Its result stands below, under Comments."
            : "This task has not been run yet."}
        </p>
      )}
      <ul className="ruled-list">
        {details.is_on_computer && (
          <li>
            <p className="ruled-list__main">An agent on your computer is at work.</p>
            <Button small variant="danger" onClick={stopOnComputer}>
              Stop
            </Button>
          </li>
        )}
        {executions.map((execution, index) => {
          // The number shown is the position plus one. A status without a label appears as it
          // came, and a failed attempt takes its reason from the first comment that carries its
          // id.
          const { attempt_id: id, execution_status: status } = execution;
          return (
            <li key={id}>
              <p className="ruled-list__main" aria-live="polite">
                Attempt {index + 1}: {labelOf(EXECUTION_STATUS_LABELS, status) ?? status}
              </p>
              <span className="note">{formatExecutionCost(execution)}</span>
              {status === "failed" && (
                <p className="note">{comments.find(({ attempt_id }) => attempt_id === id)?.body}</p>
              )}
              <Button small onClick={() => refresh(id)}>
                Refresh
              </Button>
              {mayWrite && isActiveExecution(status) && (
                <Button small variant="danger" onClick={() => stop(id)}>
                  Stop
                </Button>
              )}
            </li>
          );
        })}
      </ul>
      {executions
        .filter(({ execution_status }) => execution_status === "blocked")
        .map(({ attempt_id }) => (
          <AttemptApproval key={attempt_id} attemptId={attempt_id} onError={onError} onReload={onReload} />
        ))}
      {mayWrite && item.business_status === "review" && (
        <div className="flow">
          {hasResult ? (
            <>
              <Notice>
                The run finished. Check the result against what a good result looks like, then accept it.
              </Notice>
              <p className="note">The result stands below, under Comments.</p>
            </>
          ) : (
            <Notice>Check the task, then accept it.</Notice>
          )}
          <Button onClick={onAccept}>Accept the result</Button>
        </div>
      )}
      {mayWrite && item.business_status === "done" && (
        <div>
          <Button onClick={onReopen}>Reopen task</Button>
        </div>
      )}
    </Section>
  );
}
