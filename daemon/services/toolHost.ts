/** The program that carries out an agent's browser actions. It connects, offers its tools and answers calls. */
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { asRecord, capList, trimText } from "#common/normalise.ts";
import { refuseCommand, type Subscriber } from "#node/commands.ts";

export interface ToolCall {
  readonly runId: string;
  readonly agentId: string;
  /** One of the offered names, such as "browser__read". */
  readonly tool: string;
  readonly args: Record<string, unknown>;
  readonly seen: SeenByRun;
}

/**
 * What a run's model has read. A page can hold instructions aimed at the model, and the model may obey them, so
 * what it may still do unasked follows from this alone and never from what it says.
 */
export interface SeenByRun {
  /** Text that strangers wrote: a page, or what a search has found. */
  web: boolean;
  /** The user's files, memories or conversations. */
  personal: boolean;
}

/** Bounds only how long an action may wait for a page; the user may take longer to answer. */
const DEADLINE_MS = 30_000;

interface Host {
  readonly subscriber: Subscriber;
  readonly tools: readonly string[];
}

export type ToolHost = ReturnType<typeof createToolHost>;

export function createToolHost() {
  let host: Host | undefined;
  const waiting = new Map<string, { by: Host; settle: (result?: Record<string, unknown>) => void }>();
  /** The runs that browse, in the order of their first calls. All share the open page, so one at a time has the browser. */
  const inLine = new Set<string>();
  const turns = new EventEmitter().setMaxListeners(0);

  const hasTurn = (runId: string) => inLine.values().next().value === runId;

  async function waitForTurn(runId: string, signal: AbortSignal): Promise<void> {
    inLine.add(runId);
    while (!hasTurn(runId)) await once(turns, "next", { signal });
  }

  return {
    tools: (): readonly string[] => host?.tools ?? [],

    /** A new one takes the place of the last. */
    register(subscriber: Subscriber, tools: unknown): void {
      const own: Host = {
        subscriber,
        tools: capList(tools, 100, (name) => trimText(name, 128) || undefined),
      };
      host?.subscriber.end();
      host = own;
      subscriber.onCommand("AGENT_TOOL_HOST_RESULT", ({ callId, result }) => {
        const call = waiting.get(String(callId));
        if (call?.by === own) call.settle(asRecord(result));
      });
      subscriber.onClose(() => {
        if (host === own) host = undefined;
        for (const call of [...waiting.values()]) if (call.by === own) call.settle();
      });
    },

    isInLine: (runId: string): boolean => inLine.has(runId) && !hasTurn(runId),

    runFinished(runId: string, wasStopped: boolean): void {
      // The browser may still be asking the user something for the run.
      if (wasStopped) host?.subscriber.send({ event: "agent.run.stopped", runId });
      if (inLine.delete(runId)) turns.emit("next");
    },

    async call(
      { runId, agentId, tool, args, seen }: ToolCall,
      signal: AbortSignal,
    ): Promise<Record<string, unknown>> {
      await waitForTurn(runId, signal);
      const current = host;
      if (!current) throw refuseCommand("TOOL_HOST_MISSING", "The agent browser is not running.");
      const callId = randomUUID();
      return new Promise((resolve, reject) => {
        const settle = (result?: Record<string, unknown>) => {
          if (!waiting.delete(callId)) return;
          signal.removeEventListener("abort", abandon);
          if (result) resolve(result);
          else reject(refuseCommand("TOOL_HOST_GONE", "The agent browser was closed during the action."));
        };
        const abandon = () => settle();
        waiting.set(callId, { by: current, settle });
        signal.addEventListener("abort", abandon, { once: true });
        current.subscriber.send({
          event: "agent.tool.call",
          callId,
          runId,
          agentId,
          command: { action: tool.replace(/^browser__/, ""), args },
          flagged: seen.web,
          confirmAddress: seen.personal,
          deadlineMs: DEADLINE_MS,
        });
      });
    },
  };
}
