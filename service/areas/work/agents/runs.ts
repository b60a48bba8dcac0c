/**
 * Runs agents in the service. Only a running run lives in memory: one that waits for approval is stored and picked up
 * by the decision, and one that was running when the service ended has failed.
 */
import { randomUUID } from "node:crypto";
import type { ApprovalDecisionResult, Decision } from "#common/api/work/agents.ts";
import { dropInvisible, type HeldPassage } from "#common/knownTricks.ts";
import { trimText } from "#common/normalise.ts";
import { quoteBeginning } from "#common/splitText.ts";
import { isLocalVendor } from "#common/vendors.ts";
import { SHARE_ANSWER } from "#common/work.ts";
import { type AgentHost, beginLoop, runLoop, settleCall, writeInstructions } from "#node/agents/loop.ts";
import { isoDate } from "#node/commands.ts";
import { isCodedError, messageOf } from "#node/errors.ts";
import { askWithinBudget } from "#node/patientAsking.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound, refuse } from "../../../errors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createProjects } from "../../../services/projects.ts";
import { createMeteredModel, type RunBudget } from "../meteredModel.ts";
import { createWorkTools, type ServiceTool } from "../tools.ts";
import { createRunStore, isOpen, presentRun, type StoredRun } from "./runStore.ts";

const PLACE = "of the user's Corvane account";
const CUT_OFF = "The service was stopped during this run.";
const STOPPED = "The run was stopped.";
const NOT_SHARED = "Whoever started this run has kept its answer to themselves.";
const NOTICE_LENGTH = 500;
const TITLE_LENGTH = 200;
/** Of one account, those that wait for approval included. The page opens all of them, and each can be a megabyte. */
const MOST_OPEN = 100;

export interface RunOrder extends Pick<StoredRun, "accountId" | "agent" | "task"> {
  readonly goal: string;
  /** For lists, where the goal says more than what was asked. */
  readonly title?: string;
  /** Known tricks of an imported task, which the goal leaves out. */
  readonly heldBack?: readonly HeldPassage[];
}

type Host = AgentHost<ServiceTool>;

/** Colleagues write tasks too, and what can't be seen nobody has read. */
const writeGoal = ({ agent, goal }: RunOrder) =>
  dropInvisible([agent.instructions, goal].filter(Boolean).join("\n\n"));

const budgetOf = ({ id: runId, accountId, agent, task, placeId }: StoredRun): RunBudget => ({
  runId,
  accountId,
  ...task,
  placeId,
  purpose: task ? "task" : "agent",
  pin: agent.modelRef ?? undefined,
  timeZone: agent.scheduleTz ?? undefined,
  limitUsd: agent.maxCostUsd,
});

export function createAgentRuns({ db, now, log, use, onClose }: ServiceContext) {
  const [store, model, tools] = [use(createRunStore), use(createMeteredModel), use(createWorkTools)];
  const [calls, notifications, projects] = [use(createCalls), use(createNotifications), use(createProjects)];
  const running = new Map<string, { stop: AbortController; done: Promise<unknown>; why: string }>();
  const listeners: ((run: StoredRun) => void)[] = [];
  let isClosing = false;

  /** The ledger also knows the calls that failed, and those of a web search. */
  function readLedger(run: StoredRun, turn: number): void {
    for (const call of calls.listOfTurn(run.accountId, run.id).slice(run.modelsUsed.length)) {
      const { vendor, modelId, keySource, ...figures } = call;
      run.modelsUsed.push({ turn, used: `${vendor}:${modelId}`, ...figures });
      run.isOnOwnKey ||= keySource === "own" && !isLocalVendor(vendor);
      run.isOnTeamKey ||= keySource === "team";
    }
  }

  /** A user who started a run by hand sees its outcome on the page; a task has notices of its own. */
  function notify({ id, accountId, agent, approval, output, startedBy, status, task }: StoredRun): void {
    const name = agent.name ?? "An agent";
    const path = "/app/agents";
    if (approval && startedBy !== "user") {
      const body =
        approval.name === SHARE_ANSWER
          ? "It has looked up what your account knows. Read its answer before your team does."
          : `It wants to use ${approval.name}.`;
      notifications.notify(accountId, {
        kind: "agent_approval",
        title: `${name} waits for your approval`,
        body,
        path,
        ...(task && { scope: { kind: "project", id: task.projectId } }),
      });
    } else if (startedBy === "schedule" && (status === "completed" || status === "failed")) {
      const title = `${name} ${status === "failed" ? "failed" : "has finished"}`;
      notifications.notify(accountId, {
        kind: "run_result",
        title,
        body: quoteBeginning(output, NOTICE_LENGTH),
        path: `${path}?run=${id}`,
      });
    }
  }

  const commit = db.transaction((run: StoredRun) => {
    if (!store.save(run)) return;
    for (const listener of listeners) listener(run);
    notify(run);
  });

  function finish(run: StoredRun, status: StoredRun["status"], output: string): void {
    // The team does not get the answer that waits for its starter's word. They keep it, as they have paid for it.
    const isKept = status === "cancelled" && run.approval?.name === SHARE_ANSWER;
    const result = isKept ? { output: String(run.approval?.input.answer), told: output } : { output };
    Object.assign(run, { status, ...result, approval: null });
    Object.assign(run.loop, { messages: [], prompt: "" });
    readLedger(run, run.loop.steps + 1);
    commit(run);
  }

  /** A team reads the result, and others wrote the task: they could ask for what only the starter may see. */
  function mayShowPrivateData({ accountId, task, toolCalls }: StoredRun): boolean {
    // Who has just left a team finds its project no more, and lets it read no more than before.
    if (!task || projects.find(accountId, task.projectId)?.team_id === null) return false;
    const readers = tools
      .describe(accountId)
      .filter(({ sideEffects }) => sideEffects.includes("database_read"))
      .map(({ name }) => name);
    return toolCalls.some(({ action }) => readers.includes(action));
  }

  function waitForApproval(
    run: StoredRun,
    approval: Omit<NonNullable<StoredRun["approval"]>, "id" | "askedAt">,
  ): void {
    run.status = "awaiting_approval";
    run.approval = { ...approval, id: randomUUID(), askedAt: isoDate(now()) };
    commit(run);
  }

  function failAsCutOff(run: StoredRun): void {
    run.wasCutOff = true;
    finish(run, "failed", CUT_OFF);
  }

  function hostFor(run: StoredRun, signal: AbortSignal): Host {
    const { agent, task } = run;
    return {
      place: PLACE,
      maxSteps: agent.maxSteps,
      signal,
      listTools: () =>
        tools.listFor(budgetOf(run)).filter((tool) => tool.isAvailable && agent.tools.includes(tool.name)),
      async askModel(question) {
        const layers = task && (["project"] as const);
        const ask = () => model.ask(budgetOf(run), { ...question, layers, signal });
        // Whoever has started it on the page waits there.
        const { text, cut } = await (run.startedBy === "user"
          ? ask()
          : askWithinBudget(ask, signal, run.startedBy === "schedule"));
        readLedger(run, run.loop.steps + 1);
        return { content: text, cut };
      },
      async runTool(tool, input) {
        const call = { action: tool.name, ok: false };
        run.toolCalls.push(call);
        try {
          const result = await tool.run(input, signal);
          call.ok = true;
          return result;
        } finally {
          readLedger(run, run.loop.steps);
        }
      },
      onProgress: () => void store.save(run),
    };
  }

  async function advance(run: StoredRun, host: Host, first?: (host: Host) => Promise<void>): Promise<void> {
    try {
      await first?.(host);
      const outcome = await runLoop(run.loop, host);
      host.signal.throwIfAborted();
      if (!("answer" in outcome))
        return waitForApproval(run, { ...outcome.call, sideEffects: outcome.tool.sideEffects });
      const { answer } = outcome;
      if (!mayShowPrivateData(run)) return finish(run, "completed", answer);
      readLedger(run, run.loop.steps + 1);
      waitForApproval(run, { name: SHARE_ANSWER, input: { answer }, sideEffects: ["team_reads"] });
    } catch (failure) {
      if (isClosing) return failAsCutOff(run);
      if (host.signal.aborted) return finish(run, "cancelled", running.get(run.id)?.why ?? STOPPED);
      if (isCodedError(failure)) return finish(run, "failed", failure.message);
      log(`An agent failed: ${messageOf(failure)}`);
      finish(run, "failed", "The run could not be completed.");
    }
  }

  /** Resolves when the run has ended or waits. It goes on when the request that started it has gone. */
  async function drive(run: StoredRun, first?: (host: Host) => Promise<void>): Promise<StoredRun> {
    const stop = new AbortController();
    const done = advance(run, hostFor(run, stop.signal), first).finally(() => running.delete(run.id));
    running.set(run.id, { stop, done, why: STOPPED });
    await done;
    return run;
  }

  function failLost(runs: readonly StoredRun[]): void {
    for (const run of runs) if (!running.has(run.id)) failAsCutOff(run);
  }
  failLost(store.listRunningOfAll());
  onClose(() => {
    isClosing = true;
    for (const { stop } of running.values()) stop.abort();
    return Promise.allSettled([...running.values()].map(({ done }) => done));
  });

  /** Resolves when the run has ended. Its output says why. */
  async function stop(id: string, why = STOPPED): Promise<void> {
    const active = running.get(id);
    if (active) active.why = why;
    active?.stop.abort();
    await active?.done;
    const run = store.find(id);
    if (run && isOpen(run)) finish(run, "cancelled", why);
  }
  use(createAccountRemoval).onRemoval(async (accountId) => {
    for (const { id } of store.listByStatus(accountId, "running")) await stop(id);
  });

  return {
    stop,
    /** Ends what only seems to run, since its end could not be written down, as on a full disk. */
    failLost: (accountId: string): void => failLost(store.listByStatus(accountId, "running")),
    /** Called in the transaction that stores a run's new status. */
    onChange: (listener: (run: StoredRun) => void) => void listeners.push(listener),

    /** Checks that the run is the account's own. */
    admit(accountId: string, id: string): StoredRun {
      const run = store.find(id);
      if (run?.accountId !== accountId) throw notFound();
      return run;
    },

    /** The model that would take the first step, and its expected cost. Refuses where no model can. */
    estimate(order: RunOrder) {
      const { accountId, agent, task } = order;
      const offered = tools.describe(accountId).filter(({ name }) => agent.tools.includes(name));
      return model.estimate({
        accountId,
        ...task,
        purpose: "agent",
        prompt: beginLoop("").prompt,
        instructions: writeInstructions(PLACE, writeGoal(order), offered),
        pin: agent.modelRef ?? undefined,
      });
    },

    start(order: RunOrder, startedBy: StoredRun["startedBy"], id: string = randomUUID()): Promise<StoredRun> {
      const { accountId, agent, task } = order;
      const run: StoredRun = {
        id,
        accountId,
        agent,
        task,
        ...(!task && { placeId: projects.findActive(accountId)?.id ?? "" }),
        startedBy,
        title: trimText(order.title ?? order.goal, TITLE_LENGTH),
        createdAt: isoDate(now()),
        loop: { ...beginLoop(writeGoal(order)), heldBack: order.heldBack ?? [] },
        status: "running",
        output: "",
        approval: null,
        decisions: 0,
        toolCalls: [],
        modelsUsed: [],
        isOnOwnKey: false,
        wasCutOff: false,
      };
      store.add(run);
      return drive(run, async () => {
        if (store.countOpen(accountId) > MOST_OPEN)
          throw refuse(
            409,
            "too_many_runs",
            `${MOST_OPEN} runs of your agents are under way or wait for your approval. Answer or stop some first.`,
          );
        if (!task && !agent.modelRef)
          run.agent = { ...agent, modelRef: (await model.findLocal(accountId)) ?? null };
      });
    },

    async decide(
      run: StoredRun,
      decision: Decision,
      approvalId: string | undefined,
    ): Promise<ApprovalDecisionResult> {
      const { approval } = run;
      if (!approval || (approvalId === undefined ? run.decisions > 0 : approvalId !== approval.id))
        throw refuse(409, "approval_gone", "This action no longer waits for an answer.");
      const isApproved = decision === "approve";
      const describe = (actionResult: unknown): ApprovalDecisionResult => ({
        actionName: approval.name,
        status: isApproved ? "approved" : "denied",
        actionResult,
        run: presentRun(run),
      });
      if (approval.name === SHARE_ANSWER) {
        if (isApproved) finish(run, "completed", String(approval.input.answer));
        else finish(run, "cancelled", NOT_SHARED);
        return describe(null);
      }
      // The approval is used up on the disk before the action runs, so that a crash cannot repeat it.
      Object.assign(run, { status: "running", approval: null, decisions: run.decisions + 1 });
      commit(run);
      if (!isApproved) tools.recordDenial(budgetOf(run), approval.name);
      let actionResult: unknown = null;
      await drive(run, async (host) => {
        const result = await settleCall(run.loop, host, approval, isApproved);
        if (isApproved) actionResult = result;
      });
      return describe(actionResult);
    },
  };
}
