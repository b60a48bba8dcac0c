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
import { createRecords } from "../../../services/records.ts";
import { createCronJobs, requireValidSchedule } from "../schedules.ts";
import { createWorkTools } from "../tools.ts";
import { createRunStore, type StoredRun } from "./runStore.ts";
import { createAgentRuns } from "./runs.ts";

const KIND = "agent";

export interface SavedAgent extends AgentFields {
  readonly id: string;
}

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

const scheduleOf = ({ scheduleCron, scheduleTz }: AgentFields) =>
  scheduleCron ? { cron: scheduleCron, timezone: scheduleTz ?? "UTC" } : undefined;

export function createSavedAgents(context: ServiceContext) {
  const { db, now, use } = context;
  const [records, budgets, tools] = [use(createRecords), use(createBudgets), use(createWorkTools)];
  const [runs, runStore, jobs] = [use(createAgentRuns), use(createRunStore), createCronJobs(context, KIND)];

  const find = (accountId: string, id: string) => records.find<SavedAgent>(accountId, KIND, id);
  const get = (accountId: string, id: string) => records.get<SavedAgent>(accountId, KIND, id);
  const plan = (accountId: string, agent: SavedAgent) =>
    jobs.plan(accountId, agent.id, agent.enabled ? scheduleOf(agent) : undefined);

  function present(accountId: string, agent: SavedAgent): AgentDefinition {
    const asking = tools.describe(accountId).flatMap((tool) => (tool.needsApproval ? tool.name : []));
    return {
      ...agent,
      tools: agent.tools.map((name) => ({ name, asksFirst: asking.includes(name) })),
      nextRunAt: jobs.findNextRun(agent.id),
    };
  }

  const save = db.transaction((accountId: string, before: SavedAgent, change: AgentChange): SavedAgent => {
    const agent = { ...before, ...change } as SavedAgent;
    const known = tools.describe(accountId).map(({ name }) => name);
    const unknown = agent.tools.find((name) => !known.includes(name));
    if (unknown !== undefined) throw badRequest(`There is no tool called "${unknown}".`);
    if (agent.modelRef && !parsePin(agent.modelRef))
      throw badRequest(`There is no model called "${agent.modelRef}".`);
    const schedule = scheduleOf(agent);
    if (schedule) requireValidSchedule(schedule);
    records.put(accountId, KIND, agent, agent.id);
    plan(accountId, agent);
    return agent;
  });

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
    const limit = Math.min(...daily.map(({ blockAt }) => blockAt ?? Infinity));
    const isWarned = daily.some(({ warnAt }) => warnAt !== null && spent >= warnAt);
    return {
      dailyHardCapUsd: Number.isFinite(limit) ? roundUsd(limit) : null,
      currentDailySpendUsd: roundUsd(spent),
      status: spent >= limit ? "tripped" : isWarned ? "soft_cap_reached" : "ok",
    };
  }

  const run = (accountId: string, agent: SavedAgent, startedBy: StoredRun["startedBy"]) =>
    runs.start({ accountId, agent, goal: "" }, startedBy);

  /** The day's first run above the daily limit fails, which its owner is told. More of the same would only be noise. */
  function isKnownToBeStopped(accountId: string, id: string): boolean {
    if (readDailyBudget(accountId).status !== "tripped") return false;
    const last = runStore
      .listLatest(accountId, -1)
      .find(({ agent, startedBy }) => agent.id === id && startedBy === "schedule");
    return (
      last?.status === "failed" &&
      last.modelsUsed.length === 0 &&
      Date.parse(last.createdAt) >= startOfDay(now())
    );
  }

  jobs.handle(async (accountId, id) => {
    const agent = find(accountId, id);
    if (!agent) return;
    plan(accountId, agent);
    // An hourly agent must not pile up approvals overnight.
    const isBusy = (["running", "awaiting_approval"] as const)
      .flatMap((status) => runStore.listByStatus(accountId, status))
      .some((open) => open.agent.id === id && open.startedBy === "schedule");
    if (!isBusy && !isKnownToBeStopped(accountId, id)) await run(accountId, agent, "schedule");
  });

  return {
    find,
    get,
    run,
    readDailyBudget,
    list: (accountId: string) =>
      records.list<SavedAgent>(accountId, KIND).map((agent) => present(accountId, agent)),
    add: (accountId: string, fields: AgentChange) =>
      present(accountId, save(accountId, { ...DEFAULTS, id: randomUUID() }, fields)),
    update: (accountId: string, id: string, change: AgentChange): void =>
      void save(accountId, get(accountId, id), change),
    remove(accountId: string, id: string): void {
      records.remove(accountId, KIND, get(accountId, id).id);
      jobs.plan(accountId, id, undefined);
    },
  };
}
