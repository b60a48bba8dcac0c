/** Records the steps of a turn while they run, and tells those who watch. */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { TraceStage } from "#common/chat/wire.ts";
import { isCodedError } from "#node/errors.ts";
import type { StepResult } from "./types.ts";

export type StepName = "classify" | "policy_pre" | "retrieve" | "route" | "generate" | "policy_post" | "save";
export type Trace = ReturnType<typeof createTrace>;
type StageListener = (stage: TraceStage) => void;

export function createTrace(now: () => number, signal: AbortSignal | undefined) {
  const startedAt = performance.now();
  const stages = new Map<string, { latest: TraceStage; startMs: number }>();
  const reports: TraceStage[] = [];
  const listeners: StageListener[] = [];
  const elapsedMs = () => Math.round(performance.now() - startedAt);

  /** The first report of a stage starts its clock; a later one ends it. */
  function report(stage: TraceStage): void {
    const startMs = stages.get(stage.stage)?.startMs ?? elapsedMs();
    const latest = {
      ...stage,
      ts: now(),
      ...(stage.status !== "running" && { duration_ms: elapsedMs() - startMs }),
    };
    stages.set(stage.stage, { latest, startMs });
    reports.push(latest);
    for (const listener of listeners) listener(latest);
  }

  function describeFailure(failure: unknown): Omit<TraceStage, "stage"> {
    if (signal?.aborted) return { status: "cancelled" };
    if (!isCodedError(failure)) return { status: "error" };
    return { status: failure.code === "provider_timeout" ? "timeout" : "failed", detail: failure.message };
  }

  return {
    report,
    elapsedMs,

    async step<Result extends StepResult>(stage: StepName, work: () => Result | Promise<Result>) {
      report({ stage, status: "running" });
      try {
        // Together, the steps before the answer hold the service's one thread for up to 100 ms.
        await nextTurn();
        const result = await work();
        report({ stage, status: "done", ...result.trace });
        return result;
      } catch (failure) {
        report({ stage, ...describeFailure(failure) });
        throw failure;
      }
    },

    /** The listener first gets the reports that it has missed. */
    watch(listener: StageListener): void {
      for (const earlier of reports) listener(earlier);
      listeners.push(listener);
    },

    stages: (): TraceStage[] => [...stages.values()].map(({ latest }) => latest),
    timeline: () =>
      [...stages.values()].map(({ latest: { stage, status = "done" }, startMs }) => ({
        t_ms: startMs,
        stage,
        status,
      })),
  };
}
