/** The hub of the account's agents: the campus, saved agents, a run by hand, and what waits for approval. */
import { useId, useState } from "react";
import { useLocation, useSearchParams } from "react-router";
import type { ApprovalDecisionResult, Decision, PendingAgentApproval } from "#common/api/work/agents.ts";
import { AlertLine, LoadingState, Tabs, useLoad, usePoll } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { type ApprovalQueue, ApprovalsTab } from "./agents/Approvals.tsx";
import { explainAfter } from "./agents/agentTexts.ts";
import { CampusView } from "./agents/campus/CampusView.tsx";
import { MyAgents } from "./agents/MyAgents.tsx";
import { RunAgentTab, useAgentRunner } from "./agents/RunAgentTab.tsx";
import { agentRequests } from "./api.ts";
import { formatDollars } from "./parts.tsx";

const AGENT_HUB_TABS = [
  { value: "campus", label: "Campus view" },
  { value: "mine", label: "My agents" },
  { value: "run", label: "Run an agent" },
  { value: "approvals", label: "Waiting for you" },
] as const;

type Tab = (typeof AGENT_HUB_TABS)[number]["value"];

const REFRESH_EVERY_MS = 10_000;

export default function Agents() {
  const { showAdvanced } = useUserMode();
  const wantedRun = useSearchParams()[0].get("run") ?? undefined;
  const {
    data: overview,
    error: loadError,
    loading,
    reload,
  } = useLoad(() => agentRequests.loadOverview(wantedRun), { revision: wantedRun });
  const { key: visit } = useLocation();
  const [picked, setPicked] = useState<{ tab: Tab; visit: string }>();
  // Each notice leads to the campus, also while another tab is open. What is closed there leads back to no earlier tab.
  const tab = picked?.visit === visit ? picked.tab : "campus";
  const [error, setError] = useState("");
  const [decidingIds, setDecidingIds] = useState<string[]>([]);
  const [decided, setDecided] = useState<ApprovalDecisionResult>();
  const runner = useAgentRunner(setError, reload);
  // Schedules and other devices start runs too.
  usePoll(async () => {
    if (overview) await reload();
  }, REFRESH_EVERY_MS);
  const panelId = useId();

  /** The run's buttons stay disabled until the overview shows what it waits for now. */
  async function decide(approval: PendingAgentApproval, decision: Decision) {
    setError("");
    setDecidingIds((ids) => [...ids, approval.runId]);
    try {
      const result = await agentRequests.decide(approval, decision);
      setDecided(result);
      if (result.run) runner.setResult(result.run);
    } catch (failure) {
      setError(explainAfter(`Could not ${decision} the action`)(failure));
    }
    await reload();
    setDecidingIds((ids) => ids.filter((id) => id !== approval.runId));
  }

  const queue: ApprovalQueue = {
    approvals: overview?.pendingApprovals ?? [],
    decidingIds,
    onDecision: decide,
  };
  const count = queue.approvals.length;
  const tabs = AGENT_HUB_TABS.map((option) =>
    option.value === "approvals" && count > 0 ? { ...option, count } : option,
  );
  const budget = overview?.circuitBreakers;
  const spend = typeof budget?.dailyHardCapUsd === "number" && (
    <p className="note">
      Spent today <span className="cost">{formatDollars(budget.currentDailySpendUsd, 2)}</span> of{" "}
      {formatDollars(budget.dailyHardCapUsd, 2)} daily limit
    </p>
  );

  return (
    <div className="page flow">
      <PageIntro title="Agents" action={spend}>
        Agents work on a goal for you and stop to ask before anything that saves, sends or spends.
      </PageIntro>
      <Tabs
        label="Agents"
        value={tab}
        options={tabs}
        onPick={(next) => setPicked({ tab: next, visit })}
        panelId={panelId}
      />
      {loadError && (
        <AlertLine onRetry={reload}>{explainAfter("Could not load agents")(loadError)}</AlertLine>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      {loading && !overview && <LoadingState label="Loading agents…" />}
      <div
        id={panelId}
        role="tabpanel"
        aria-label={tabs.find(({ value }) => value === tab)?.label}
        className="flow"
      >
        {tab === "campus" && overview && (
          <CampusView overview={overview} queue={queue} report={runner.stopReport} />
        )}
        {tab === "mine" && <MyAgents overview={overview} advanced={showAdvanced} onChanged={reload} />}
        {tab === "run" && <RunAgentTab runner={runner} overview={overview} />}
        {tab === "approvals" && overview && <ApprovalsTab queue={queue} result={decided} />}
      </div>
    </div>
  );
}
