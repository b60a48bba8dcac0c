/** The runs of agents, encrypted at rest. A run that waits for approval is all here, so it outlasts a restart. */
import type { AgentFields, AgentRun, AgentRunStatus, ModelStep } from "#common/api/work/agents.ts";
import { roundUsd, sumBy } from "#common/figures.ts";
import type { LoopState, ToolCall } from "#node/agents/loop.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createEncryption } from "../../../services/encryption.ts";

const KEPT_FINISHED_RUNS = 200;

export interface AgentSettings
  extends Pick<AgentFields, "instructions" | "modelRef" | "maxCostUsd" | "maxSteps"> {
  readonly id: string;
  readonly name?: string;
  readonly tools: readonly string[];
}

export interface StoredRun {
  readonly id: string;
  readonly accountId: string;
  /** As they were at the start: editing the agent changes no run. */
  readonly agent: AgentSettings;
  readonly startedBy: "user" | "schedule" | "task";
  readonly task?: { readonly projectId: string; readonly workItemId: string } | undefined;
  readonly createdAt: string;
  readonly loop: LoopState;
  status: AgentRunStatus;
  output: string;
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
  /** The service ended under it, so a call may have been billed that was never booked. */
  wasCutOff: boolean;
}

export const isOpen = ({ status }: StoredRun) => status === "running" || status === "awaiting_approval";
export const costOfRun = ({ modelsUsed }: StoredRun) => roundUsd(sumBy(modelsUsed, ({ costUsd }) => costUsd));

export const presentRun = (run: StoredRun): AgentRun => ({
  runId: run.id,
  agentId: run.agent.id,
  agentName: run.agent.name,
  status: run.status,
  turnsCompleted: run.loop.steps,
  output: run.output,
  pendingApproval: run.approval && { actionName: run.approval.name },
  toolCalls: run.toolCalls,
  billing: { mode: run.isOnOwnKey ? "byok" : "none", billedCents: 0 },
  modelsUsed: run.modelsUsed,
  finops: {
    totalTokens: sumBy(run.modelsUsed, (step) => step.inputTokens + step.outputTokens),
    totalCostUsd: costOfRun(run),
  },
  createdAt: run.createdAt,
});

export function createRunStore({ db, use }: ServiceContext) {
  const encryption = use(createEncryption);
  migrate(db, "agent-runs", [
    `CREATE TABLE agent_runs (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      status TEXT NOT NULL, sealed BLOB NOT NULL
    ) STRICT;
    CREATE INDEX agent_runs_by_account ON agent_runs (account_id, key)`,
  ]);
  type Row = { account_id: string; sealed: Buffer };
  const select = <Values extends unknown[]>(rest: string) =>
    db.prepare<Values, Row>(`SELECT account_id, sealed FROM agent_runs WHERE ${rest}`);
  const selectOne = select<[string]>("id = ?");
  const selectLatest = select<[string, number]>("account_id = ? ORDER BY key DESC LIMIT ?");
  const selectByStatus = select<[string, string]>("account_id = ? AND status = ? ORDER BY key");
  const selectRunning = select<[]>("status = 'running'");
  const insert = db.prepare("INSERT INTO agent_runs (id, account_id, status, sealed) VALUES (?, ?, ?, ?)");
  const update = db.prepare("UPDATE agent_runs SET status = ?, sealed = ? WHERE id = ?");
  const trim = db.prepare(
    `DELETE FROM agent_runs WHERE key IN (
       SELECT key FROM agent_runs WHERE account_id = ? AND status NOT IN ('running', 'awaiting_approval')
       ORDER BY key DESC LIMIT -1 OFFSET ${KEPT_FINISHED_RUNS})`,
  );

  const open = (row: Row) => encryption.decryptJson<StoredRun>(row.account_id, row.sealed);
  const seal = (run: StoredRun) => encryption.encryptJson(run.accountId, run);
  const listLatest = (accountId: string, limit: number) => selectLatest.all(accountId, limit).map(open);
  use(createAccountExport).add((accountId) => ({
    agent_runs: listLatest(accountId, -1).map((run) => ({ ...presentRun(run), goal: run.loop.goal })),
  }));

  const listByStatus = (accountId: string, status: AgentRunStatus) =>
    selectByStatus.all(accountId, status).map(open);

  return {
    listLatest,
    listByStatus,
    /** Those that run or wait. */
    listOpen: (accountId: string) =>
      (["running", "awaiting_approval"] as const).flatMap((status) => listByStatus(accountId, status)),
    listRunningOfAll: () => selectRunning.all().map(open),
    find(id: string): StoredRun | undefined {
      const row = selectOne.get(id);
      return row && open(row);
    },
    add(run: StoredRun): void {
      insert.run(run.id, run.accountId, run.status, seal(run));
      trim.run(run.accountId);
    },
    /** False when the run has gone with its account. */
    save: (run: StoredRun): boolean =>
      selectOne.get(run.id) !== undefined && update.run(run.status, seal(run), run.id).changes > 0,
  };
}
