/** The runs of agents, encrypted at rest. A run that waits for approval is all here, so it outlasts a restart. */
import type { AgentFields, AgentRun, AgentRunStatus, ModelStep } from "#common/api/work/agents.ts";
import { roundUsd, sumBy } from "#common/figures.ts";
import type { LoopState, ToolCall } from "#node/agents/loop.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createEncryption } from "../../../services/encryption.ts";

const KEPT_FINISHED_RUNS = 200;
/** A month of mornings, however often the others run. */
const KEPT_OF_AGENT = 31;
const LISTED_RUNS = 50;
const LISTED_OF_AGENT = 5;
const LISTED_AGENTS = 60;

export interface AgentSettings
  extends Pick<AgentFields, "instructions" | "modelRef" | "maxCostUsd" | "maxSteps"> {
  readonly id: string;
  readonly name?: string;
  readonly tools: readonly string[];
  readonly scheduleTz?: string | null;
}

export interface StoredRun {
  readonly id: string;
  readonly accountId: string;
  /** As they were at the start: editing the agent changes no run. */
  agent: AgentSettings;
  readonly startedBy: "user" | "schedule" | "task";
  readonly task?: { readonly projectId: string; readonly workItemId: string } | undefined;
  /** The project that was active at the start, or empty. Earlier releases did not keep it. */
  readonly placeId?: string;
  /** Earlier releases did not keep it. */
  readonly title?: string;
  readonly createdAt: string;
  readonly loop: LoopState;
  status: AgentRunStatus;
  output: string;
  /** What the task is told where the output stays with whoever has started the run. */
  told?: string;
  approval:
    | (ToolCall & {
        readonly id: string;
        readonly sideEffects: readonly string[];
        /** The first release did not keep it. */
        readonly askedAt?: string;
      })
    | null;
  decisions: number;
  toolCalls: { action: string; ok: boolean }[];
  modelsUsed: Required<ModelStep>[];
  isOnOwnKey: boolean;
  /** Earlier releases did not keep it. */
  isOnTeamKey?: boolean;
  /** The service ended under it, so a call may have been billed that was never booked. */
  wasCutOff: boolean;
}

export const isOpen = ({ status }: StoredRun) => status === "running" || status === "awaiting_approval";
export const costOfRun = ({ modelsUsed }: StoredRun) => roundUsd(sumBy(modelsUsed, ({ costUsd }) => costUsd));

export const presentRun = (run: StoredRun): AgentRun => ({
  runId: run.id,
  agentId: run.agent.id,
  agentName: run.agent.name,
  title: run.title ?? "",
  status: run.status,
  turnsCompleted: run.loop.steps,
  output: run.output,
  pendingApproval: run.approval && { actionName: run.approval.name },
  toolCalls: run.toolCalls,
  billing: { mode: run.isOnOwnKey ? "byok" : run.isOnTeamKey ? "team" : "none", billedCents: 0 },
  modelsUsed: run.modelsUsed,
  finops: {
    totalTokens: sumBy(run.modelsUsed, (step) => step.inputTokens + step.outputTokens),
    totalCostUsd: costOfRun(run),
  },
  createdAt: run.createdAt,
});

export function createRunStore({ db, use }: ServiceContext) {
  const encryption = use(createEncryption);
  type Row = { account_id: string; sealed: Buffer };
  const select = <Values extends unknown[]>(rest: string) =>
    db.prepare<Values, Row>(`SELECT account_id, sealed FROM agent_runs WHERE ${rest}`);
  const open = (row: Row) => encryption.decryptJson<StoredRun>(row.account_id, row.sealed);
  migrate(db, "agent-runs", [
    `CREATE TABLE agent_runs (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      status TEXT NOT NULL, sealed BLOB NOT NULL
    ) STRICT;
    CREATE INDEX agent_runs_by_account ON agent_runs (account_id, key)`,
    () => {
      db.exec(`ALTER TABLE agent_runs ADD COLUMN agent_id TEXT NOT NULL DEFAULT '';
        CREATE INDEX agent_runs_by_agent ON agent_runs (account_id, agent_id, key)`);
      const [readRun, name] = [
        select<[string]>("id = ?"),
        db.prepare("UPDATE agent_runs SET agent_id = ? WHERE id = ?"),
      ];
      for (const id of db.prepare<[], string>("SELECT id FROM agent_runs").pluck().all())
        for (const row of readRun.all(id)) name.run(open(row).agent.id, id);
    },
  ]);
  const selectOne = select<[string]>("id = ?");
  const selectStarter = db
    .prepare<[string], string>("SELECT account_id FROM agent_runs WHERE id = ?")
    .pluck();
  const selectByStatus = select<[string, string]>("account_id = ? AND status = ? ORDER BY key");
  const selectRunning = select<[]>("status = 'running'");
  const OPEN = "status IN ('running', 'awaiting_approval')";
  const countOpen = db
    .prepare<[string], number>(`SELECT count(*) FROM agent_runs WHERE account_id = ? AND ${OPEN}`)
    .pluck();
  const selectOpenOfAgent = select<[string, string]>(
    `account_id = ? AND agent_id = ? AND ${OPEN} ORDER BY key`,
  );
  const selectOfAgent = select<[string, string]>(
    "account_id = ? AND agent_id = ? ORDER BY key DESC LIMIT 50",
  );
  const selectListed = select<[{ accountId: string; agentIds: string; runId: string | null }]>(
    `account_id = $accountId AND (status = 'running' OR id = $runId OR key IN (
       SELECT key FROM agent_runs WHERE account_id = $accountId ORDER BY key DESC LIMIT ${LISTED_RUNS}
     ) OR key IN (
       SELECT run.key FROM json_each($agentIds) wanted JOIN agent_runs run ON run.key IN (
         SELECT key FROM agent_runs WHERE account_id = $accountId AND agent_id = wanted.value
         ORDER BY key DESC LIMIT ${LISTED_OF_AGENT}
       )
     )) ORDER BY key DESC`,
  );
  const insert = db.prepare(
    "INSERT INTO agent_runs (id, account_id, agent_id, status, sealed) VALUES (?, ?, ?, ?, ?)",
  );
  const update = db.prepare("UPDATE agent_runs SET status = ?, sealed = ? WHERE id = ?");
  const drop = db.prepare("DELETE FROM agent_runs WHERE id = ?");
  const FINISHED = "account_id = $accountId AND status NOT IN ('running', 'awaiting_approval')";
  const trim = db.prepare(
    `DELETE FROM agent_runs WHERE key IN (
       SELECT key FROM agent_runs WHERE ${FINISHED} AND agent_id = $agentId ORDER BY key DESC LIMIT -1 OFFSET $kept
     ) AND key <= (SELECT key FROM agent_runs WHERE ${FINISHED} ORDER BY key DESC LIMIT 1 OFFSET ${KEPT_FINISHED_RUNS})`,
  );

  const seal = (run: StoredRun) => encryption.encryptJson(run.accountId, run);
  const selectIds = db
    .prepare<[string], string>("SELECT id FROM agent_runs WHERE account_id = ? ORDER BY key DESC")
    .pluck();
  function* exportOf(accountId: string) {
    for (const id of selectIds.all(accountId))
      for (const run of selectOne.all(id).map(open)) yield { ...presentRun(run), goal: run.loop.goal };
  }
  use(createAccountExport).add((accountId) => ({ agent_runs: exportOf(accountId) }));

  const listByStatus = (accountId: string, status: AgentRunStatus) =>
    selectByStatus.all(accountId, status).map(open);

  return {
    /** The latest of all, of each of these agents, and the one that is asked for. Whatever runs can be stopped. */
    listShown: (accountId: string, agentIds: readonly string[], runId: string | undefined) =>
      selectListed
        .all({ accountId, agentIds: JSON.stringify(agentIds.slice(0, LISTED_AGENTS)), runId: runId ?? null })
        .map(open),
    listByStatus,
    /** Those that run or wait. */
    listOpen: (accountId: string) =>
      (["running", "awaiting_approval"] as const).flatMap((status) => listByStatus(accountId, status)),
    countOpen: (accountId: string): number => countOpen.get(accountId) ?? 0,
    listOpenOf: (accountId: string, agentId: string) => selectOpenOfAgent.all(accountId, agentId).map(open),
    /** The agent's latest run that its schedule has started. Each is opened only if it is needed. */
    findLastScheduled(accountId: string, agentId: string): StoredRun | undefined {
      for (const row of selectOfAgent.all(accountId, agentId)) {
        const run = open(row);
        if (run.startedBy === "schedule") return run;
      }
      return undefined;
    },
    listRunningOfAll: () => selectRunning.all().map(open),
    /** Without opening the run. */
    findStarter: (id: string): string | undefined => selectStarter.get(id),
    find(id: string): StoredRun | undefined {
      const row = selectOne.get(id);
      return row && open(row);
    },
    add(run: StoredRun): void {
      insert.run(run.id, run.accountId, run.agent.id, run.status, seal(run));
      trim.run({ accountId: run.accountId, agentId: run.agent.id, kept: KEPT_OF_AGENT });
    },
    forget: (id: string): void => void drop.run(id),
    /** A deleted agent's results last no longer than any others. */
    forgetAgent: (accountId: string, agentId: string): void => void trim.run({ accountId, agentId, kept: 0 }),
    /** False when the run has gone with its account. */
    save: (run: StoredRun): boolean =>
      selectOne.get(run.id) !== undefined && update.run(run.status, seal(run), run.id).changes > 0,
  };
}
