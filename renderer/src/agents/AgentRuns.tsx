/** What agents do on this computer: the question that one waits with, a way to stop it, and how it ended. */
import { useRef, useState } from "react";
import { AlertLine, Button, DescriptionList, useAction } from "#ui/index.ts";
import { agentsBridge } from "../lib/bridge/index.ts";
import { type AgentRun, titleOfRun, useAgentRuns } from "./useAgentRuns.ts";
import "./agents.css";

const ENDS: Record<string, string> = {
  completed: "Finished. Its result is among your conversations in Memory.",
  stopped: "Stopped.",
};
const RESULTS = {
  given: "Finished. Its result stands in the task, under Comments.",
  held: "Finished. Its result is among your conversations in Memory, and may hold what lies on this computer. Read it before others do.",
};

function statusText({ status, error, result }: AgentRun): string {
  if (status === "completed" && result) return RESULTS[result];
  if (status === "waiting_for_approval") return "Waits for your answer.";
  if (status === "running") return "Works on this computer.";
  return ENDS[status] ?? `Could not finish${error ? ` (${error})` : ""}.`;
}

const ACTIONS: Record<string, string> = { write_file: "The agent wants to write a file" };

/** Those before them would take the window's height, and their results stand in Memory. */
const MOST_FINISHED = 2;

export function AgentRuns() {
  const { runs, approvals, reload } = useAgentRuns();
  const [hidden, setHidden] = useState<readonly string[]>([]);
  const { busy, error, run: act } = useAction();
  const opened = useRef(new Date().toISOString());
  const isDone = ({ finishedAt, result }: AgentRun) => finishedAt !== undefined && result !== "held";
  const shown = runs
    .filter((run) => !isDone(run) || runs.filter(isDone).indexOf(run) < MOST_FINISHED)
    .filter(
      ({ runId, finishedAt }) => !hidden.includes(runId) && (!finishedAt || finishedAt > opened.current),
    );
  if (shown.length === 0) return null;

  const change = (work: () => Promise<unknown>) => void act(() => work().then(reload));
  return (
    <aside className="agent-runs" aria-label="Agents on this computer">
      {error && <AlertLine>{error}</AlertLine>}
      {shown.map((run) => {
        const { runId, finishedAt } = run;
        const asked = approvals.find((approval) => approval.runId === runId);
        const title = titleOfRun(runId) ?? "Agent";
        // Who can't see beside which agent's question a button stands hears it.
        const what = [title, ...Object.values(asked?.arguments ?? {}).slice(0, 1)].join(", ");
        return (
          <section key={runId} className="agent-run">
            <div className="agent-run__line">
              <p role="status">
                <strong>{title}</strong> <span className="note">{statusText(run)}</span>
              </p>
              {finishedAt ? (
                <Button
                  small
                  variant="quiet"
                  aria-description={title}
                  onClick={() => setHidden([...hidden, runId])}
                >
                  Close
                </Button>
              ) : (
                <Button
                  small
                  aria-description={what}
                  disabled={busy}
                  onClick={() => change(() => agentsBridge.stop(runId))}
                >
                  Stop
                </Button>
              )}
            </div>
            {run.result === "held" && (
              <div>
                <Button small disabled={busy} onClick={() => change(() => agentsBridge.giveResult(runId))}>
                  Add the result to the task
                </Button>
              </div>
            )}
            {asked && (
              <div role="alertdialog" aria-label="Allow this action">
                <strong>{ACTIONS[asked.actionName] ?? `The agent wants to use ${asked.actionName}`}</strong>
                <DescriptionList
                  className="agent-run__arguments"
                  pairs={Object.entries(asked.arguments ?? {}).map(([name, value]) => [
                    name,
                    typeof value === "string" ? value : JSON.stringify(value),
                  ])}
                />
                <div className="row">
                  <Button
                    small
                    aria-description={what}
                    disabled={busy}
                    onClick={() => change(() => agentsBridge.decide(runId, true))}
                  >
                    Allow
                  </Button>
                  <Button
                    small
                    aria-description={what}
                    disabled={busy}
                    onClick={() => change(() => agentsBridge.decide(runId, false))}
                  >
                    Do not allow
                  </Button>
                </div>
              </div>
            )}
          </section>
        );
      })}
    </aside>
  );
}
