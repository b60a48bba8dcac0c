/** The runs of agents on this computer: their record, their approvals, and the host that the shared loop asks. */

import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { dropInvisible } from "#common/knownTricks.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { parseWorkDeepLink, type WorkRef } from "#common/workLinks.ts";
import type { Author } from "#node/agents/actions.ts";
import { type AgentHost, beginLoop, runLoop, settleCall } from "#node/agents/loop.ts";
import { isoDate, refuseCommand } from "#node/commands.ts";
import type { Database } from "#node/database.ts";
import { createDocumentTable } from "#node/documentTable.ts";
import { CodedError, isCodedError, messageOf } from "#node/errors.ts";
import type { History } from "#node/history/history.ts";
import { askPatiently } from "#node/patientAsking.ts";
import type { ModelRef } from "#node/vendors/catalogue.ts";
import { type AgentTool, type AgentTools, noteSeen } from "./agentTools.ts";
import { type Approval, createApprovals } from "./approvals.ts";
import type { Assistant, Question } from "./assistant.ts";
import type { Choices } from "./choices.ts";
import type { Projects } from "./projects.ts";
import type { SeenByRun } from "./toolHost.ts";

export interface AgentRun {
  readonly runId: string;
  readonly agentId: string;
  readonly ceiling: string;
  readonly startedAt: string;
  status: "running" | "waiting_for_approval" | "completed" | "failed" | "stopped";
  finishedAt?: string;
  steps: number;
  totalCostUsd: number;
  totalTokens: number;
  toolsCalled: string[];
  modelPath?: string;
  error?: string;
  /** The task of a project that the run works on. */
  readonly workRef?: WorkRef;
  /** Whether the task has its result, or waits for the user to hand it over. */
  result?: "given" | "held";
  /** The account in which it was started. */
  readonly owner?: string;
}

/** What the rest of the daemon hears of a run. */
export type RunEvent =
  | { readonly name: "run.started" | "run.browses" | "run.finished"; readonly run: AgentRun }
  | { readonly name: "agent.approval.required"; readonly run: AgentRun; readonly approval: Approval };

/** What a question with all steps can fail by. The latest of them are then asked with alone. */
const TOO_MUCH = ["SPEND_LIMIT_EXCEEDED", "PROVIDER_REFUSED"];
const LATEST_MESSAGES = 30;
const MAX_STEPS = 40;
/** The error of a run that neither its user nor its own work has ended. */
const RUNTIME_ENDED = "RUNTIME_ENDED";
const KEPT_RUNS = 200;
const memoryOf = (runId: string) => `agent:${runId}`;
const isOfBrowser = (tool: string) => tool.startsWith("browser__");

type Tell = (event: RunEvent) => void;

interface Work {
  readonly run: AgentRun;
  readonly goal: string;
  /** In which it was started. */
  readonly projectId: string | undefined;
  /** The instructions of that project, as they were then. */
  readonly brief: string;
  /** Does all of it, where its user has named one. */
  readonly model: ModelRef | undefined;
  /** The model that was selected then. */
  readonly selected: ModelRef | undefined;
  readonly tell: Tell;
  readonly signal: AbortSignal;
  readonly seen: SeenByRun;
  /** The model of the latest step. */
  author?: Author;
}

export type Agents = ReturnType<typeof createAgents>;

export function createAgents(options: {
  db: Database;
  assistant: Assistant;
  choices: Pick<Choices, "goOnHere" | "picked" | "selected">;
  history: History;
  projects: Pick<Projects, "active" | "find">;
  tools: AgentTools;
  /** Hands a result over to the task. */
  giveResult: (task: WorkRef, result: string, runId: string) => Promise<void>;
  now: () => number;
  log: (message: string) => void;
}) {
  const { db, assistant, choices, history, projects, tools, giveResult, now, log } = options;
  const stored = createDocumentTable<AgentRun>(db, "agent_runs", "That run no longer exists.");
  const active = new Map<string, { readonly run: AgentRun; readonly stop: AbortController }>();
  const listeners = new Set<Tell>();
  const approvals = createApprovals(now);

  // Runs live in this process; those of an earlier one ended with it.
  for (const run of stored.list())
    if (!run.finishedAt)
      stored.put(run.runId, {
        ...run,
        status: "stopped",
        finishedAt: isoDate(now()),
        error: RUNTIME_ENDED,
      });

  /**
   * What is selected during a run is meant for the chat that is open, and its vendor is not to read what the run has read.
   * On "Automatic", the question before the start has named the first one: nobody stands in for it there, and whoever has
   * answered goes on.
   */
  function findNextModel({
    model: wanted,
    author,
    selected,
  }: Work): Pick<Question, "model" | "localOnly" | "isForModelAlone" | "isAutomatic"> {
    const isSelected = selected !== undefined && isDeepStrictEqual(choices.selected(), selected);
    const kept = wanted ?? (isSelected ? undefined : author);
    if (!kept) return { ...choices.goOnHere(author), isForModelAlone: selected === undefined };
    const model = choices.picked(kept.vendor, kept.modelId);
    return {
      model,
      ...(model.vendor === "ollama" && { localOnly: true }),
      // Whoever has answered so far was picked by nobody.
      ...(!wanted && selected === undefined && { isAutomatic: true }),
    };
  }

  const staysHere = (work: Work) => (findNextModel(work).model ?? choices.selected())?.vendor === "ollama";

  function describeRun(work: Work) {
    const { run, signal, seen, author, projectId } = work;
    const { runId, agentId } = run;
    return { runId, agentId, signal, seen, author, projectId, staysHere: staysHere(work) };
  }

  async function approved(work: Work, tool: AgentTool, input: Record<string, unknown>) {
    const { run, tell, signal } = work;
    const { runId, agentId } = run;
    const change = await tool.check?.(input, describeRun(work)).catch(() => undefined);
    const action = {
      ...{ runId, agentId, actionName: tool.name, arguments: input },
      ...(change && { change }),
      sideEffects: tool.sideEffects.join(", "),
      precededBy: run.toolsCalled.slice(-100),
    };
    const answer = await approvals.ask(action, {
      signal,
      onAsked(approval) {
        run.status = "waiting_for_approval";
        stored.put(run.runId, run);
        tell({ name: "agent.approval.required", run, approval });
      },
    });
    run.status = "running";
    // The window asks at once, and what was allowed can take a minute.
    stored.put(run.runId, run);
    return answer;
  }

  function hostFor(work: Work): AgentHost<AgentTool> {
    const { run, signal, seen } = work;
    const mayLeave = run.ceiling === "cloud-ok";
    return {
      place: "on the user's computer",
      maxSteps: MAX_STEPS,
      signal,
      // A model on this computer is often chosen so that nobody else reads the goal. A search would tell it.
      listTools: () => tools(mayLeave, { ...seen, personal: seen.personal || staysHere(work) }),
      async askModel(question) {
        const whom = findNextModel(work);
        const where = { mode: "single", tellsDay: true, localOnly: !mayLeave, ...whom, signal } as const;
        // The project's come first: a model gives later ones more weight, and has to keep to the form of its steps.
        const instructions = [work.brief, question.instructions].filter(Boolean).join("\n\n");
        const asked = { ...question, instructions, ...where };
        const ask = (messages: typeof question.messages) =>
          askPatiently(() => assistant.askModel({ ...asked, messages }), signal);
        const answer = await ask(question.messages).catch((failure) => {
          const isTooMuch = isCodedError(failure) && TOO_MUCH.includes(failure.code);
          if (!isTooMuch || question.messages.length <= LATEST_MESSAGES) throw failure;
          return ask(question.messages.slice(-LATEST_MESSAGES));
        });
        run.steps++;
        run.modelPath = `${answer.vendor}/${answer.modelId}`;
        work.author = answer;
        for (const { costUsd, inputTokens, outputTokens } of answer.calls) {
          run.totalCostUsd += costUsd;
          run.totalTokens += inputTokens + outputTokens;
        }
        return answer;
      },
      checkTool: async (tool, input) => tool.check?.(input, describeRun(work)),
      runTool(tool, input) {
        const hasBrowsed = run.toolsCalled.some(isOfBrowser);
        run.toolsCalled.push(tool.name);
        const result = tool.run(input, describeRun(work)).finally(() => noteSeen(seen, tool));
        // From now on it has the browser, or waits for it.
        if (!hasBrowsed && isOfBrowser(tool.name)) work.tell({ name: "run.browses", run });
        return result;
      },
      onProgress: () => stored.put(run.runId, run),
    };
  }

  /** Takes steps until the model has its answer, and waits for the user where an action needs it. */
  async function carryOut(work: Work): Promise<string> {
    const [state, host] = [beginLoop(work.goal), hostFor(work)];
    for (;;) {
      const outcome = await runLoop(state, host);
      if ("answer" in outcome) return outcome.answer;
      await settleCall(state, host, outcome.call, await approved(work, outcome.tool, outcome.call.input));
    }
  }

  function finish(run: AgentRun, status: AgentRun["status"], error?: string): void {
    if (run.finishedAt) return;
    run.status = status;
    run.finishedAt = isoDate(now());
    if (error) run.error = error.slice(0, 64);
    active.delete(run.runId);
    stored.put(run.runId, run);
    for (const old of stored.list().slice(KEPT_RUNS)) stored.remove(old.runId);
  }

  /** The outcome is kept among the memories: nothing else shows what an agent has found. */
  function remember({ run: { runId }, goal, projectId, author }: Work, answer: string): void {
    const at = now();
    const said = (role: string, content: string) => ({ role, content, timestamp: isoDate(at) });
    const title = cutBeforeSecret(goal.trim().replace(/\s+/g, " "), 80);
    const head = { id: memoryOf(runId), tool: "agent", title, timestamp: at, source: "local" } as const;
    history.append({ ...head, ...(projectId && { projectId }) }, [
      said("user", goal),
      said("assistant", answer),
    ]);
    if (author) history.noteAnswer(memoryOf(runId), author.vendor, author.modelId);
  }

  /** One that stays here is still among the memories. */
  async function handOver(run: AgentRun, answer: string, mayLeave: boolean): Promise<void> {
    if (!run.workRef) return;
    run.result = "held";
    if (!mayLeave) return;
    const isGiven = await giveResult(run.workRef, answer, run.runId).then(
      () => true,
      () => false,
    );
    if (isGiven) run.result = "given";
  }

  return {
    tools,
    activeRuns: () => active.size,
    approvals,
    /** Without those of another account, whose results nobody else is to read or hand over. */
    runs(limit: number): AgentRun[] {
      const present = history.findAccount();
      return stored
        .list()
        .filter(({ owner }) => !owner || owner === present)
        .slice(0, limit);
    },

    /** Hears of all runs. */
    listen: (listener: Tell) => void listeners.add(listener),

    /** `agentRef` names the agent, or is the link of the task that it is to do. */
    async start(
      goal: string,
      ceiling: string,
      agentRef: string,
      model: ModelRef | undefined,
      onEvent: Tell,
    ): Promise<AgentRun> {
      const usable = await assistant.reachable(ceiling !== "cloud-ok", model);
      if (usable.length === 0)
        throw refuseCommand(
          "DEVICE_AGENTS_DISABLED",
          "Connect a model vendor under Connections, or start Ollama with a model on this computer, so that agents can work.",
        );
      const workRef = parseWorkDeepLink(agentRef);
      const owner = history.findAccount();
      const run: AgentRun = {
        runId: randomUUID(),
        ...(owner && { owner }),
        agentId: (workRef ? "" : agentRef).slice(0, 200) || "corvane-agent",
        ...(workRef && { workRef }),
        ceiling,
        startedAt: isoDate(now()),
        status: "running",
        steps: 0,
        totalCostUsd: 0,
        totalTokens: 0,
        toolsCalled: [],
      };
      const stop = new AbortController();
      active.set(run.runId, { run, stop });
      stored.put(run.runId, run);
      const tell: Tell = (event) => {
        onEvent(event);
        for (const listener of listeners) listener(event);
      };
      tell({ name: "run.started", run });

      // Others write tasks, too.
      const seen = { web: workRef !== undefined, personal: false };
      const project = workRef ? projects.find(workRef.projectId) : projects.active();
      const projectId = workRef?.projectId ?? project?.id;
      // They may be a colleague's, and what can't be seen nobody has read.
      const brief = dropInvisible(project?.systemPrompt ?? "");
      const selected = choices.selected();
      const work: Work = { run, goal, projectId, brief, model, selected, tell, signal: stop.signal, seen };
      void carryOut(work)
        .then(async (answer) => {
          remember(work, answer);
          // Pages open as whoever has signed in there, and what they show can be as private as a file.
          const isPrivate = seen.personal || run.toolsCalled.some(isOfBrowser);
          await handOver(run, answer, run.ceiling === "cloud-ok" && !isPrivate);
          finish(run, "completed");
        })
        .catch((failure) => {
          if (run.finishedAt) return;
          const { aborted, reason } = stop.signal;
          if (aborted) return finish(run, "stopped", isCodedError(reason) ? reason.code : undefined);
          if (!isCodedError(failure)) log(`An agent failed: ${messageOf(failure)}`);
          finish(run, "failed", isCodedError(failure) ? failure.code : "INTERNAL_ERROR");
        })
        .finally(() => tell({ name: "run.finished", run }));
      return run;
    },

    /** The user has read the result, and wants it to stand in the task. */
    async giveResult(runId: string): Promise<void> {
      const run = stored.get(runId);
      const result = history.get(memoryOf(runId))?.messages.at(-1)?.content;
      if (!run.workRef || result === undefined)
        throw refuseCommand("NO_RESULT", "The result is no longer among the conversations in Memory.");
      if (run.result === "given") return;
      await giveResult(run.workRef, result, runId);
      stored.put(runId, { ...run, result: "given" });
    },

    /** The program that started it has ended, and with it the only one that could ask the user. */
    abandon: (runId: string): void =>
      active.get(runId)?.stop.abort(new CodedError(RUNTIME_ENDED, "The window of the run was closed.")),

    /** True also for a run that has ended already. */
    stop(runId: string): boolean {
      active.get(runId)?.stop.abort();
      return stored.find(runId) !== undefined;
    },

    stopAll(): void {
      for (const { stop } of [...active.values()]) stop.abort();
    },

    close(): void {
      for (const { run, stop } of [...active.values()]) {
        // Written down now: when the run notices, the data is closed.
        finish(run, "stopped", RUNTIME_ENDED);
        stop.abort();
      }
    },
  };
}
