/** The tab "My agents": the agents that the user has written. */
import { useState } from "react";
import type { AgentDefinition, AgentRun, AgentsOverview, CircuitBreakers } from "#common/api/work/agents.ts";
import {
  AlertLine,
  Badge,
  Button,
  CardHeader,
  errorText,
  LoadingState,
  PaneEmptyState,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { KeptKeyOffer } from "../../../components/keptKeys/KeptKeyOffer.tsx";
import { agentRequests } from "../api.ts";
import { formatDateTime, formatDollars, useReportedAction } from "../parts.tsx";
import { AgentEditor } from "./AgentEditor.tsx";
import { AGENT_FORM_DEFAULTS, type AgentForm, findSchedule, formOf } from "./agentForm.ts";
import { explainAfter } from "./agentTexts.ts";
import { RunResult } from "./RunResult.tsx";
import { StopButton } from "./StopButton.tsx";

/**
 * Each note brings its own separator, so it can be put straight after the amounts. For "ok"
 * nothing is added.
 */
const BUDGET_NOTES = {
  ok: "",
  soft_cap_reached: " · warning level reached",
  tripped: " · daily limit reached, agents are paused until tomorrow",
};

/**
 * Gives false instead of a text when there is no daily hard cap. The test is against null, so a
 * cap of 0 still gets its line. With the status "soft_cap_reached" the line reads "… of … spent
 * today · warning level reached".
 */
const describeSpend = ({ currentDailySpendUsd, dailyHardCapUsd, status }: CircuitBreakers) =>
  dailyHardCapUsd !== null &&
  `${formatDollars(currentDailySpendUsd, 2)} of ${formatDollars(dailyHardCapUsd, 2)} spent today${BUDGET_NOTES[status]}`;

/**
 * Draws the facts of one agent from its stored definition. The schedule line needs both a schedule
 * and an enabled agent; a paused agent gets "Schedule paused" or plain "Paused" instead. A cron
 * text that matches no preset, such as "15 6 * * *", is shown as it is.
 */
function AgentSummary({ agent }: { agent: AgentDefinition }) {
  const { scheduleCron, nextRunAt, waitingSince } = agent;
  // The text starts with its own separator, so the schedule line still reads well when no next run
  // is known.
  const next = nextRunAt ? ` · next ${formatDateTime(nextRunAt)}` : "";
  return (
    <div className="ruled-list__main">
      <strong>{agent.name}</strong>
      <p className="work-clamp">{agent.instructions}</p>
      <p className="note">
        Up to {formatDollars(agent.maxCostUsd, 2)} and {agent.maxSteps} steps per run
        {agent.tools.some(({ asksFirst }) => asksFirst) && " · asks you before it saves, sends or spends"}
      </p>
      {scheduleCron && agent.enabled && (
        <p className="note">
          Runs automatically ({findSchedule(scheduleCron)?.label ?? scheduleCron}){next}
        </p>
      )}
      {!agent.enabled && <p className="note">{scheduleCron ? "Schedule paused" : "Paused"}</p>}
      {waitingSince && (
        <p className="note">
          <Badge tone="warning">Waiting for you</Badge> since {formatDateTime(waitingSince)}
          {scheduleCron && !nextRunAt && agent.enabled && ". It keeps to its schedule again once you answer."}
        </p>
      )}
    </div>
  );
}

interface MyAgentsProps {
  /**
   * May be undefined; the saved agents are listed all the same, without the spending note and
   * without runs from elsewhere.
   */
  overview: AgentsOverview | undefined;
  advanced: boolean;
  /** Loads the overview again. */
  onChanged(): void;
}

/**
 * Switches between two views: the editor while `form` is set, otherwise the list. Running, pausing
 * and deleting each have their own reporter, but they share one error line. The result of the last
 * run stays below the list until the next run begins.
 */
export function MyAgents({ overview, advanced, onChanged }: MyAgentsProps) {
  // The overview serves as the revision of this list, which ties the saved agents to the overview
  // that the parent loads.
  const agents = useLoad(agentRequests.listSaved, { revision: overview });
  // Paused agents are left out, because the offer about kept keys below concerns agents that run
  // on a schedule. The list is empty until the agents have loaded.
  const scheduled = agents.data?.filter(({ enabled, scheduleCron }) => enabled && scheduleCron) ?? [];
  // Undefined means that the list is shown. A form without an id stands for a new agent.
  const [form, setForm] = useState<AgentForm>();
  const [error, setError] = useState("");
  // Stays set after a run has ended, so it has a meaning only together with `running.busy`.
  const [runningId, setRunningId] = useState<string>();
  // The name is kept beside the run, so the title of the result stays right even if the agent is
  // renamed or deleted afterwards.
  const [last, setLast] = useState<{ name: string; run: AgentRun }>();
  // `question` is the dialog's element and has to be rendered for `confirm` to be answered; the
  // list view below does that.
  const [confirm, question] = useConfirmDialog();
  const running = useReportedAction(setError, explainAfter("Agent run failed"));
  const pausing = useReportedAction(setError, (failure) =>
    errorText(failure, "Could not change the schedule"),
  );
  const deleting = useReportedAction(setError, explainAfter("Could not delete the agent"));

  // Starts a saved agent and waits for its outcome. If the request fails, the steps after it are
  // skipped: no result appears and the overview is not asked for again.
  const run = ({ id, name }: AgentDefinition) =>
    running.run(async () => {
      // Set before the request, so that the busy label appears on the right row while the run goes
      // on.
      setRunningId(id);
      // The earlier result goes first, or it would stand there during the new run as if it
      // belonged to it.
      setLast(undefined);
      setLast({ name, run: await agentRequests.runSaved(id) });
      onChanged();
    });
  // Sends nothing but the switched `enabled`, so no other field of the agent is touched. The list
  // loads again after the update has succeeded.
  const togglePause = ({ id, enabled }: AgentDefinition) =>
    pausing.run(() => agentRequests.update(id, { enabled: !enabled }).then(agents.reload));
  // Nothing is sent until the user has confirmed. The question stays outside `deleting`, so the
  // wait for an answer does not count as deleting.
  async function remove({ id, name }: AgentDefinition) {
    const message = `${name} and its schedule will be deleted. This cannot be undone.`;
    if (await confirm({ title: "Delete this agent?", message, confirmLabel: "Delete" }))
      await deleting.run(() => agentRequests.remove(id).then(agents.reload));
  }
  // Opens the editor for a new or a saved agent. The error is cleared first, or an old one would
  // be back on the list after the editor closes.
  function edit(values: AgentForm) {
    setError("");
    setForm(values);
  }

  // This early return has to stay below all the hooks, since React needs the same hooks in the
  // same order on each render.
  if (form)
    return (
      <AgentEditor
        initial={form}
        generalTools={overview?.generalTools ?? []}
        availableVendors={overview?.availableVendors ?? []}
        advanced={advanced}
        onCancel={() => setForm(undefined)}
        onSaved={() => {
          // The editor closes at once and the list loads behind it. Nobody waits for that load.
          setForm(undefined);
          void agents.reload();
        }}
      />
    );
  // The loading state is shown only while there are no agents yet, so a later reload leaves the
  // rows in place.
  return (
    <>
      <CardHeader
        level={2}
        title="Your saved agents"
        note={overview && describeSpend(overview.circuitBreakers)}
        actions={
          <Button variant="primary" onClick={() => edit(AGENT_FORM_DEFAULTS)}>
            New agent
          </Button>
        }
      />
      {agents.error && (
        <AlertLine onRetry={agents.reload}>
          {explainAfter("Could not load your agents")(agents.error)}
        </AlertLine>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      {question}
      {agents.loading && !agents.data && <LoadingState label="Loading your agents…" />}
      {agents.data?.length === 0 && (
        <PaneEmptyState text="You have not made an agent yet. Choose New agent, say what it should do, and run it whenever you like." />
      )}
      {scheduled.length > 0 && (
        <KeptKeyOffer what="An agent with a schedule" models={scheduled.map(({ modelRef }) => modelRef)} />
      )}
      <ul className="ruled-list">
        {agents.data?.map((agent) => {
          // True for the one row whose run was started from this view and has not ended.
          const isRunningHere = running.busy && runningId === agent.id;
          // Also counts runs that were started elsewhere, as far as the overview lists them as
          // running. These get a stop button, but not the busy label.
          const isRunning =
            isRunningHere ||
            overview?.runs.some(({ agentId, status }) => agentId === agent.id && status === "running");
          // While one run from this view goes on, "Run now" is disabled on every row, because
          // `runningId` and `last` have room for a single run.
          return (
            <li key={agent.id}>
              <AgentSummary agent={agent} />
              <div className="row">
                <Button
                  small
                  busy={isRunningHere && "Running…"}
                  disabled={running.busy || !agent.enabled}
                  onClick={() => run(agent)}
                >
                  Run now
                </Button>
                {isRunning && (
                  <StopButton
                    agent={agent.name}
                    // Its own runs have no goal, unlike the tasks that it may be doing.
                    stop={() => agentRequests.stopRunsOf(agent.id, isRunningHere ? "" : undefined)}
                    report={{ setError, onStopped: onChanged }}
                  />
                )}
                {/* One that was paused with its schedule can have lost it since. */}
                {(agent.scheduleCron || !agent.enabled) && (
                  <Button small variant="quiet" onClick={() => togglePause(agent)}>
                    {agent.enabled ? "Pause" : "Resume"}
                    {agent.scheduleCron && " schedule"}
                  </Button>
                )}
                <Button small variant="quiet" onClick={() => edit(formOf(agent))}>
                  Edit
                </Button>
                <Button small variant="danger" onClick={() => remove(agent)}>
                  Delete
                </Button>
              </div>
            </li>
          );
        })}
      </ul>
      {last && (
        <RunResult run={last.run} title={`${last.name} · ${last.run.status}`}>
          {last.run.finops && `Cost ${formatDollars(last.run.finops.totalCostUsd)}`}
        </RunResult>
      )}
    </>
  );
}
