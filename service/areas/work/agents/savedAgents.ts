/** The agents that an account has written, and their schedules. */
import { randomUUID } from "node:crypto";
import type { AgentChange, AgentDefinition, AgentFields, CircuitBreakers } from "#common/api/work/agents.ts";
import { roundUsd } from "#common/figures.ts";
import { startOfDay } from "#common/periods.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest } from "../../../errors.ts";
import { parsePin } from "../../../services/assistant/models.ts";
import { createReclaim } from "../../../services/auth/reclaim.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createRecords } from "../../../services/records.ts";
import { createCronJobs, requireValidSchedule } from "../schedules.ts";
import { createWorkTools } from "../tools.ts";
import { createRunStore, type StoredRun } from "./runStore.ts";
import { createAgentRuns } from "./runs.ts";

/**
 * The same word keys the stored records and the cron jobs, so changing it would cut existing
 * agents off from both.
 */
const KIND = "agent";
const DELETED = "The run was stopped, because its agent was deleted.";

export interface SavedAgent extends AgentFields {
  readonly id: string;
}

/**
 * The base that a new agent's fields are laid over. It is enabled but has no cron expression, so
 * nothing is planned until one is given.
 */
const DEFAULTS: AgentFields = {
  name: "",
  instructions: "",
  tools: [],
  modelRef: null,
  maxCostUsd: 0.3,
  maxSteps: 4,
  scheduleCron: null,
  scheduleTz: null,
  enabled: true,
};

const isScheduled = ({ startedBy }: StoredRun) => startedBy === "schedule";
/**
 * An empty or null expression gives undefined, which callers take as no schedule. A schedule
 * without a zone runs in UTC.
 */
const scheduleOf = ({ scheduleCron, scheduleTz }: AgentFields) =>
  scheduleCron ? { cron: scheduleCron, timezone: scheduleTz ?? "UTC" } : undefined;

export function createSavedAgents(context: ServiceContext) {
  const { db, now, use } = context;
  const [records, budgets, tools] = [use(createRecords), use(createBudgets), use(createWorkTools)];
  const [runs, runStore, jobs] = [use(createAgentRuns), use(createRunStore), createCronJobs(context, KIND)];
  const notifications = use(createNotifications);

  const find = (accountId: string, id: string) => records.find<SavedAgent>(accountId, KIND, id);
  const get = (accountId: string, id: string) => records.get<SavedAgent>(accountId, KIND, id);
  // A disabled agent and one without a cron expression both pass undefined, just as removal does,
  // so switching an agent off keeps its expression for later.
  const plan = (accountId: string, agent: SavedAgent) =>
    jobs.plan(accountId, agent.id, agent.enabled ? scheduleOf(agent) : undefined);

  const listAsking = (accountId: string) =>
    tools.describe(accountId).flatMap((tool) => (tool.needsApproval ? tool.name : []));

  // Takes the open runs of the whole account and picks out the agent's own, so that a list of
  // agents decrypts those runs once and not once per agent.
  function present(
    agent: SavedAgent,
    openRuns: readonly StoredRun[],
    asking: readonly string[],
  ): AgentDefinition {
    // Open runs include those still running, whose approval is null. Only the ones that wait for
    // an answer pass.
    const waiting = openRuns.filter((run) => run.agent.id === agent.id && run.approval);
    // A scheduled run that waits makes the job handler leave out the next ones, so no next run is
    // shown until it is answered. A waiting run started by hand does not hide it. ISO times sort
    // as text, so the first is the longest wait.
    return {
      ...agent,
      tools: agent.tools.map((name) => ({ name, asksFirst: asking.includes(name) })),
      nextRunAt: waiting.some(isScheduled) ? null : jobs.findNextRun(agent.id),
      waitingSince:
        waiting.map(({ approval, createdAt }) => approval?.askedAt ?? createdAt).sort()[0] ?? null,
    };
  }

  // Checks the merged agent, not just the change: a new name alone is still refused if a tool kept
  // from before is no longer known. Every check comes before the first write, so a refusal leaves
  // the record and its plan as they were.
  const save = db.transaction((accountId: string, before: SavedAgent, change: AgentChange): SavedAgent => {
    const agent = { ...before, ...change } as SavedAgent;
    const known = tools.describe(accountId).map(({ name }) => name);
    // Compared with undefined below, since an empty tool name is unknown too but would pass a test
    // for truth.
    const unknown = agent.tools.find((name) => !known.includes(name));
    if (unknown !== undefined) throw badRequest(`There is no tool called "${unknown}".`);
    if (agent.modelRef && !parsePin(agent.modelRef))
      throw badRequest(`There is no model called "${agent.modelRef}".`);
    // Checked for a disabled agent as well, so that enabling it later finds a valid schedule.
    const schedule = scheduleOf(agent);
    if (schedule) requireValidSchedule(schedule);
    records.put(accountId, KIND, agent, agent.id);
    plan(accountId, agent);
    return agent;
  });

  // Going through save also clears the planned job. The agents stay, and runs under way are not
  // stopped here.
  use(createReclaim).onReclaim((accountId) => {
    for (const agent of records.list<SavedAgent>(accountId, KIND))
      if (agent.enabled) save(accountId, agent, { enabled: false });
  });

  /** The tightest of the account's daily limits in dollars. Days are counted in UTC. */
  function readDailyBudget(accountId: string): CircuitBreakers {
    const daily = budgets
      .listStandings(accountId)
      .flatMap(({ cap }) => (cap.period === "daily" && cap.metric === "cost_usd" ? cap : []));
    const spent = budgets.readLimits(accountId).spent_today_usd;
    // A cap that only warns counts as Infinity, and so does having no cap at all, which is then
    // reported as null. With blocks at 5, 2 and null the limit is 2, and spending exactly 2 has
    // tripped it.
    const limit = Math.min(...daily.map(({ blockAt }) => blockAt ?? Infinity));
    const isWarned = daily.some(({ warnAt }) => warnAt !== null && spent >= warnAt);
    return {
      dailyHardCapUsd: Number.isFinite(limit) ? roundUsd(limit) : null,
      currentDailySpendUsd: roundUsd(spent),
      status: spent >= limit ? "tripped" : isWarned ? "soft_cap_reached" : "ok",
    };
  }

  // With an empty goal, the agent's instructions alone become the goal of the run.
  const run = (accountId: string, agent: SavedAgent, startedBy: StoredRun["startedBy"]) =>
    runs.start({ accountId, agent, goal: "" }, startedBy);

  /** The day's first run above a limit fails, which its owner is told. More of the same would only be noise. */
  function isKnownToBeStopped(accountId: string, id: string): boolean {
    const standings = budgets.listStandings(accountId);
    // Looks at caps of every period and metric, not just daily cost. Use equal to the block counts
    // as reached. Without a reached cap, no stored run has to be decrypted.
    if (standings.every(({ cap, used }) => cap.blockAt === null || used < cap.blockAt)) return false;
    // A failure with no model use recorded since the day began means that today's attempt got
    // nowhere. The next day, the same run is too old to count, so one new attempt goes through.
    const last = runStore.findLastScheduled(accountId, id);
    return (
      last?.status === "failed" &&
      last.modelsUsed.length === 0 &&
      Date.parse(last.createdAt) >= startOfDay(now())
    );
  }

  /** The first run that is left out brings a notice. More of the same would only be noise. */
  function tellOfHoldUp({ id, accountId, agent, approval }: StoredRun): void {
    const notice = approval
      ? {
          kind: "agent_approval" as const,
          title: `${agent.name} still waits for your approval`,
          body: "Its next run was left out. It keeps to its schedule again once you have answered.",
        }
      : {
          kind: "run_result" as const,
          title: `A run of ${agent.name} was left out`,
          body: "The one before it was still under way.",
        };
    // The key names the run that is in the way, so everything left out behind it shares one key,
    // even if that run goes from running to waiting. A hold-up by another run gets a new key.
    notifications.notify(accountId, { ...notice, path: "/app/agents", onceKey: `held up by ${id}` });
  }

  jobs.handle(async (accountId, id, dueAt) => {
    const agent = find(accountId, id);
    if (!agent) return;
    // Planned before any of the early returns below, so that a run that is left out does not end
    // the schedule.
    plan(accountId, agent);
    // Must come before the search for earlier runs: one that is stored as running but no longer
    // driven would otherwise hold up the schedule.
    runs.failLost(accountId);
    // An hourly agent must not pile up approvals overnight.
    const earlier = runStore.listOpenOf(accountId, id).find(isScheduled);
    // Only scheduled runs count, so one started by hand delays nothing.
    if (earlier) return tellOfHoldUp(earlier);
    const schedule = scheduleOf(agent);
    if (schedule) jobs.tellMissed(accountId, dueAt, schedule, { name: agent.name, path: "/app/agents" });
    if (!isKnownToBeStopped(accountId, id)) await run(accountId, agent, "schedule");
  });

  return {
    find,
    get,
    run,
    readDailyBudget,
    listIds: (accountId: string): string[] => records.list<SavedAgent>(accountId, KIND).map(({ id }) => id),
    list(accountId: string) {
      const [openRuns, asking] = [runStore.listOpen(accountId), listAsking(accountId)];
      return records.list<SavedAgent>(accountId, KIND).map((agent) => present(agent, openRuns, asking));
    },
    add: (accountId: string, fields: AgentChange) =>
      present(
        save(accountId, { ...DEFAULTS, id: randomUUID() }, fields),
        runStore.listOpen(accountId),
        listAsking(accountId),
      ),
    update: (accountId: string, id: string, change: AgentChange): void =>
      void save(accountId, get(accountId, id), change),
    /** Resolves when its runs have ended too. */
    async remove(accountId: string, id: string): Promise<void> {
      // The record goes first, so a job that comes due while the runs are being stopped finds no
      // agent and starts nothing.
      records.remove(accountId, KIND, get(accountId, id).id);
      jobs.plan(accountId, id, undefined);
      const own = runStore.listOpenOf(accountId, id);
      await Promise.all(own.map((run) => runs.stop(run.id, DELETED)));
      // Comes after the stops because trimming deletes finished runs only. Those among the
      // account's latest 200 finished runs remain.
      runStore.forgetAgent(accountId, id);
    },
  };
}
