/** The tab "Run an agent". Its state lives in the hub, so that a run goes on while another tab is shown. */
import { useState } from "react";
import type { AgentQuote, AgentRun, AgentsOverview } from "#common/api/work/agents.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, Button, Card, TextAreaField } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { agentRequests } from "../api.ts";
import { formatDollars, Section, SelectField, useReportedAction } from "../parts.tsx";
import { agentStatus, billingNote, explainAfter } from "./agentTexts.ts";
import { RunResult } from "./RunResult.tsx";
import { StopButton } from "./StopButton.tsx";

/** As its runs name it. */
const GENERAL_AGENT_ID = "general";

/**
 * Holds the state of the tab apart from what draws it. The caller passes the result to
 * `RunAgentTab` as `runner`, gives `setError` for failures and `onRan` to refresh what it shows
 * after a run or a stop.
 */
export function useAgentRunner(setError: (text: string) => void, onRan: () => Promise<void>) {
  // The empty id stands for the general agent, as in the first option of the select field.
  const [agentId, setAgentId] = useState("");
  // The goal is kept as a draft under this key, while the chosen agent is plain state.
  const [goal, setGoal] = useDraft<string>("agent-goal", "");
  const [quote, setQuote] = useState<AgentQuote>();
  const [result, setResult] = useState<AgentRun>();
  // What the current run was started with. The fields stay editable during a run, so stopping by
  // their present values could miss the run.
  const [started, setStarted] = useState({ id: "", goal: "" });
  const running = useReportedAction(setError, explainAfter("Agent run failed"));
  // A failed estimate also removes the earlier quote, so that old figures do not stand beside the
  // error.
  const estimating = useReportedAction(setError, (failure) => {
    setQuote(undefined);
    return explainAfter("Could not estimate cost")(failure);
  });
  return {
    ...{ agentId, setAgentId, goal, setGoal, quote, result, setResult },
    isRunning: running.busy,
    started,
    stopReport: { setError, onStopped: onRan },
    // Asks for the quote of the chosen agent. The goal plays no part in it.
    estimate: () => estimating.run(async () => setQuote(await agentRequests.quote(agentId))),
    run: () =>
      running.run(async () => {
        // Recorded before the request, since the stop button needs it while the run goes on. The
        // empty id becomes "general" here, because runs carry that name, whereas the request below
        // sends the id as chosen.
        setStarted({ id: agentId || GENERAL_AGENT_ID, goal });
        // Takes away the previous result, so that it is not read as the outcome of this run.
        setResult(undefined);
        setResult(await agentRequests.run(agentId, goal));
        // Reached only after a successful request. The action stays busy until the refresh is done
        // too.
        await onRan();
      }),
  };
}

/**
 * Adds to the plain result which tools were used, who was billed, and the figures. The title falls
 * back to the agent's id when the run has no name.
 */
function RunDetails({ run }: { run: AgentRun }) {
  const { toolCalls, billing, modelsUsed, finops } = run;
  // One entry for each reported step, then tokens and cost if they are known. A run with one step
  // and 1200 tokens gives "step 1: … · 1200 tokens · …"; without `finops` only the steps remain.
  const figures = [
    ...modelsUsed.map(({ turn, used }) => `step ${turn}: ${used}`),
    ...(finops ? [`${finops.totalTokens} tokens`, formatDollars(finops.totalCostUsd)] : []),
  ];
  // Failed tool calls stay in the list and are marked, so "search, send (failed)" shows both
  // attempts.
  return (
    <RunResult
      run={run}
      title={`${run.agentName ?? run.agentId} · ${run.status} · ${run.turnsCompleted} steps`}
    >
      {toolCalls.length > 0 && (
        <p>
          Tools used: {toolCalls.map(({ action, ok }) => (ok ? action : `${action} (failed)`)).join(", ")}
        </p>
      )}
      {billing && <p>{billingNote(billing)}</p>}
      <p>{figures.join(" · ")}</p>
    </RunResult>
  );
}

/**
 * Draws the form, the estimate, the result and the templates. It keeps no state of its own: each
 * change goes through `runner`, so the tab can be unmounted during a run without losing anything.
 */
export function RunAgentTab({
  runner,
  overview,
}: {
  /**
   * Typed by what the hook returns, so a field added there is available here without a second
   * declaration.
   */
  runner: ReturnType<typeof useAgentRunner>;
  overview: AgentsOverview | undefined;
}) {
  const { agentId, goal, quote, result } = runner;
  // `isComing` is worked out once and then used by both the select field and the templates, so the
  // two cannot disagree. Without an overview the list is empty and the general agent can still be
  // run.
  const blueprints = (overview?.blueprints ?? []).map((blueprint) => ({
    ...blueprint,
    isComing: agentStatus(blueprint) === "coming",
  }));
  // Agents that are still coming are listed but cannot be picked.
  const options = blueprints.map(({ id, name, isComing }) => ({
    value: id,
    label: isComing ? `${name} (coming)` : name,
    disabled: isComing,
  }));

  // Latency is rounded to tenths of a second: 2345 ms gives 23 after the first division and
  // rounding, then 2.3 s. A mode without a latency counts as 0. The stop button uses `started`,
  // not the fields, and falls back to "General agent" when no template has that id.
  return (
    <>
      <div className="flow work-form">
        <SelectField
          label="Agent"
          value={agentId}
          options={[["", "General agent"], ...options]}
          onPick={runner.setAgentId}
        />
        <TextAreaField
          label="What should it do?"
          rows={2}
          placeholder="For example: summarise what my agents spent this week and suggest cheaper models"
          value={goal}
          onChange={(event) => runner.setGoal(event.target.value)}
        />
        <div className="row">
          <Button
            variant="send"
            busy={runner.isRunning && "Running…"}
            disabled={goal.trim() === ""}
            onClick={runner.run}
          >
            Run
          </Button>
          {runner.isRunning && (
            <StopButton
              agent={blueprints.find(({ id }) => id === runner.started.id)?.name ?? "General agent"}
              stop={() => agentRequests.stopRunsOf(runner.started.id, runner.started.goal)}
              report={runner.stopReport}
            />
          )}
          <Button onClick={runner.estimate}>Estimate cost</Button>
          {overview && (
            <span className="note">
              Models you can use: {overview.availableVendors.map(vendorLabel).join(", ") || "none set up yet"}
            </span>
          )}
        </div>
        {Object.entries(quote?.modes ?? {}).map(
          ([key, { label, estimatedCostUsd, estimatedLatencyMs = 0 }]) => (
            <Card key={key} padding="sm">
              <p className="heading">{label}</p>
              <p className="note">
                About {formatDollars(estimatedCostUsd)} · {Math.round(estimatedLatencyMs / 100) / 10} s
              </p>
            </Card>
          ),
        )}
      </div>
      {result && <RunDetails run={result} />}
      <Section title="Templates">
        <ul className="ruled-list">
          {blueprints.map(({ id, name, description, maxCostUsd, isComing }) => (
            <li key={id}>
              <div className="ruled-list__main">
                <p className="row">
                  <strong>{name}</strong>
                  {isComing && <Badge>Coming</Badge>}
                </p>
                <p>{description}</p>
                <p className="note">
                  Cost limit per run {maxCostUsd === null ? "not set" : formatDollars(maxCostUsd, 2)}
                </p>
              </div>
              {!isComing && (
                <Button
                  small
                  aria-label={`Use ${name}`}
                  onClick={() => {
                    // Picks the agent in the form above without starting it.
                    runner.setAgentId(id);
                    // The description becomes the goal only if none has been typed; a goal of
                    // nothing but spaces counts as empty.
                    if (goal.trim() === "") runner.setGoal(description);
                  }}
                >
                  Use
                </Button>
              )}
            </li>
          ))}
        </ul>
      </Section>
    </>
  );
}
