/** What agents do on this computer: the question that one waits with, a way to stop it, and how it ended. */
import { type MouseEvent, useRef } from "react";
import { showHiddenSigns } from "#common/visibleSigns.ts";
import { AlertLine, Button, DescriptionList, Disclosure, type Pair, useAction, useLoad } from "#ui/index.ts";
import { agentsBridge, historyBridge } from "../lib/bridge/index.ts";
import { formatMoney } from "../lib/format.ts";
import { type AgentRun, type Approval, noteRun, useAgentRuns, useNotedRuns } from "./useAgentRuns.ts";
import "./agents.css";

/**
 * Shows the agents' runs, each with its state in words, a button to stop or close it, its held
 * result and its open question. The hooks bring runs, approvals and the notes about runs;
 * AgentRuns picks what is worth showing and joins the three by runId. Stopping, deciding and
 * handing over go through the bridge under one shared busy state, and the runs are loaded again
 * afterwards. Closing only notes the run as read.
 */
const ENDS: Record<string, string> = {
  completed: "Finished. Its result is among your conversations in Memory.",
  stopped: "Stopped.",
};
/**
 * For a completed run that has a result, statusText takes its words from here; those under
 * "completed" above are for a run without one.
 */
const RESULTS = {
  given: "Finished. Its result stands in the task, under Comments.",
  held: "Finished. Its result is among your conversations in Memory, and may hold what lies on this computer. Read it before others do.",
};

/**
 * These are ends of a sentence, so they have neither a capital for its start nor a full stop:
 * statusText makes "Could not finish: no model is connected." of NO_MODEL. A code that is not
 * listed is shown as it is.
 */
const FAILURES: Record<string, string> = {
  PROVIDER_AUTH: "the vendor does not accept the stored key",
  PROVIDER_QUOTA: "the quota at the vendor is used up",
  PROVIDER_RATE_LIMITED: "the vendor asked to wait for too long",
  PROVIDER_UNAVAILABLE: "the vendor could not be reached",
  PROVIDER_TIMEOUT: "the vendor did not answer in time",
  PROVIDER_BROKE_OFF: "the vendor kept breaking off its answers",
  PROVIDER_REFUSED: "the vendor refused a question",
  PROVIDER_NOT_CONNECTED: "the selected model's vendor is not connected",
  PROVIDER_UNREACHABLE: "Ollama does not have its model ready on this computer",
  PROVIDER_MODEL_GONE: "its model is no longer there",
  PROVIDER_EMPTY_RESPONSE: "the vendor returned an empty answer",
  VENDOR_BLOCKED: "your account keeps questions from the vendor, or its daily limit is reached",
  KEYCHAIN_UNAVAILABLE: "your system's keyring, which holds the vendor's key, is locked or not there",
  NO_MODEL: "no model is connected",
  SPEND_LIMIT_EXCEEDED: "a spending limit is reached",
  LOCAL_ONLY: "this computer is set to local only",
  STEP_LIMIT: "it did not reach its goal in the steps that it has",
  ANSWER_CUT: "the model's replies kept breaking off",
  APPROVAL_EXPIRED: "its question was not answered for a day",
};

/** It ended with the application or the local service, and not by its user or its own work. */
const isCutOff = ({ status, error }: AgentRun) => status === "stopped" && error === "RUNTIME_ENDED";

/**
 * The order counts. A run that was cut off also has the status "stopped" and would otherwise read
 * as "Stopped."; a completed one with a result would get the general words. A status that none of
 * the lines knows ends as "Could not finish", with the error if there is one.
 */
function statusText(run: AgentRun): string {
  const { status, error, result } = run;
  if (isCutOff(run)) return "Ended before it was done, because Corvane was closed or stopped working.";
  if (status === "completed" && result) return RESULTS[result];
  if (status === "waiting_for_approval") return "Waits for your answer.";
  if (status === "waiting_for_browser") return "Waits until another agent is done with the browser.";
  if (status === "running") return "Works on this computer.";
  return ENDS[status] ?? `Could not finish${error ? `: ${FAILURES[error] ?? error}` : ""}.`;
}

/**
 * What is not a string is shown as JSON, so true reads as "true". For names other than "path", the
 * undefined acts as if the second argument were left out.
 */
const showValue = (name: string, value: unknown) =>
  showHiddenSigns(
    typeof value === "string" ? value : JSON.stringify(value),
    name === "path" ? "" : undefined,
  );

function describeChange({ line, removed, added }: NonNullable<Approval["change"]>): Pair[] {
  if (!removed && !added) return [["changes", "nothing"]];
  return [
    removed !== "" && [`removes from line ${line} on`, showHiddenSigns(removed)],
    added !== "" && [`writes from line ${line} on`, showHiddenSigns(added)],
  ];
}

/** All that is to be allowed; of a file that is there, first what changes in it. */
function Arguments({ of: { arguments: given = {}, change } }: { of: Approval }) {
  const pairs = Object.entries(given).map(([name, value]): [string, string] => [
    name,
    showValue(name, value),
  ]);
  // With a change, the content moves out of the list into the part that unfolds, and the change
  // takes its place. Without one, it stays in the list in full.
  const isText = ([name]: [string, string]) => name === "content";
  return (
    <div className="agent-run__arguments">
      <DescriptionList
        pairs={change ? [...pairs.filter((pair) => !isText(pair)), ...describeChange(change)] : pairs}
      />
      {change && (
        <Disclosure summary="The whole text">
          <DescriptionList pairs={pairs.filter(isText)} />
        </Disclosure>
      )}
    </div>
  );
}

/**
 * What others would read, sign for sign. In Memory it is drawn as Markdown, which hides addresses, comments and whatever
 * else whoever has written the task wanted to have put there.
 */
function HeldResult({ runId, busy, onGive }: { runId: string; busy: boolean; onGive(): void }) {
  // The run's conversation has the id "agent:" and the runId, and its last message is the result.
  // If there are no messages, or the last is empty, nothing is shown and the button stays
  // disabled, so nobody hands over what they have not been shown.
  const { data, error } = useLoad(
    async () => (await historyBridge.getNewest(`agent:${runId}`)).messages.at(-1)?.content,
    { key: runId },
  );
  return (
    <div className="agent-run__arguments">
      {error && <AlertLine>{error.message}</AlertLine>}
      {data && <DescriptionList pairs={[["Others will read", showHiddenSigns(data)]]} />}
      <Button small disabled={busy || !data} onClick={onGive}>
        Add the result to the task
      </Button>
    </div>
  );
}

/**
 * An action without an entry is named by its actionName in a general sentence.
 */
const ACTIONS: Record<string, string> = { write_file: "The agent wants to write a file" };

/** Those before them would take the window's height, and their results stand in Memory. */
const MOST_FINISHED = 2;

export function AgentRuns() {
  const { runs, approvals, reload } = useAgentRuns();
  const noted = useNotedRuns();
  const { busy, error, run: act } = useAction();
  // The ref keeps the time of the first render, though a new one is made at each. Such strings in
  // UTC sort as text in the order of time, so isNews can compare them with ">".
  const opened = useRef(new Date().toISOString());
  // A held result still needs a decision, so its run does not count as done and the limit on
  // finished runs does not hide it.
  const isDone = ({ finishedAt, result }: AgentRun) => finishedAt !== undefined && result !== "held";
  /** Of what ended before the window opened, the user hears what they can't know yet, or have to decide. */
  const isNews = (run: AgentRun) =>
    !run.finishedAt ||
    run.finishedAt > opened.current ||
    (noted[run.runId] !== undefined && (run.result === "held" || isCutOff(run)));
  // The limit counts done runs in the order of the list, before read ones are dropped. Closing one
  // of the two therefore brings no older one up in its place.
  const shown = runs
    .filter((run) => !isDone(run) || runs.filter(isDone).indexOf(run) < MOST_FINISHED)
    .filter((run) => isNews(run) && !noted[run.runId]?.isRead);
  // Has to stand after the hooks, since React needs the same hooks in each render.
  if (shown.length === 0) return null;

  /** The answer's buttons vanish. What would have the focus next is "Stop", and another Enter would end the agent. */
  function answer({ currentTarget }: MouseEvent, runId: string, isAllowed: boolean): void {
    // A tabIndex of -1 lets code focus the section without making it a stop of the Tab key. The
    // focus moves before the request starts, while the button still stands in its section.
    currentTarget.closest<HTMLElement>(".agent-run")?.focus();
    change(() => agentsBridge.decide(runId, isAllowed));
  }
  // Loads the runs again only if the work succeeded. That it is declared below answer does no
  // harm, because answer runs only on a click, when both are there.
  const change = (work: () => Promise<unknown>) => void act(() => work().then(reload));
  return (
    <aside className="agent-runs" aria-label="Agents on this computer">
      {error && <AlertLine>{error}</AlertLine>}
      {shown.map((run) => {
        const { runId, finishedAt, totalCostUsd = 0 } = run;
        // The question shows whenever there is an approval for this run, whatever the run's status
        // says.
        const asked = approvals.find((approval) => approval.runId === runId);
        // A run that was not noted here has no title and is called "Agent".
        const title = noted[runId]?.title ?? "Agent";
        // Who can't see beside which agent's question a button stands hears it.
        const what = [title, ...Object.values(asked?.arguments ?? {}).slice(0, 1)].join(", ");
        return (
          <section key={runId} className="agent-run" aria-label={title} tabIndex={-1}>
            <div className="agent-run__line">
              <p role="status">
                <strong>{title}</strong> <span className="note">{statusText(run)}</span>
                {finishedAt && totalCostUsd > 0 && (
                  <span className="note"> Its steps have cost {formatMoney(totalCostUsd)}.</span>
                )}
              </p>
              {finishedAt ? (
                <Button
                  small
                  variant="quiet"
                  aria-description={title}
                  onClick={() => noteRun(runId, { title, isRead: true })}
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
              <HeldResult
                runId={runId}
                busy={busy}
                onGive={() => change(() => agentsBridge.giveResult(runId))}
              />
            )}
            {asked && (
              <div role="alertdialog" aria-label="Allow this action">
                <strong>{ACTIONS[asked.actionName] ?? `The agent wants to use ${asked.actionName}`}</strong>
                <Arguments of={asked} />
                <div className="row agent-run__answers">
                  <Button
                    small
                    aria-description={what}
                    disabled={busy}
                    onClick={(event) => answer(event, runId, true)}
                  >
                    Allow
                  </Button>
                  <Button
                    small
                    aria-description={what}
                    disabled={busy}
                    onClick={(event) => answer(event, runId, false)}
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
