/** Runs the routines that lie on this computer alone, when their time has come or when the user asks. */

import { isoDate, refuseCommand } from "../commands.ts";
import { isCodedError, messageOf } from "../errors.ts";
import { askWithinBudget } from "../patientAsking.ts";
import { payFrom } from "../purse.ts";
import { nextRun, type RoutineDocument } from "./document.ts";
import { executeRoutine, type RoutineHost } from "./execute.ts";
import type { AnsweredHere, Routine, RoutineRun, RoutineStore, ToolChainStep } from "./store.ts";

export interface Answer {
  readonly content: string;
  readonly calls: readonly { vendor: string; modelId: string }[];
}

/** A timer stands still while the computer sleeps, and knows nothing of a clock that is set or of a new version's time. */
const LOOK_AGAIN_MS = 60_000;

const chainOf = ({ calls }: Answer): ToolChainStep[] =>
  calls.map(({ vendor, modelId }, at) => ({
    stepId: `step-${at + 1}`,
    role: "executor",
    vendor,
    model: modelId,
    actionName: "answer",
    status: "completed",
    summary: `${modelId} answered.`,
  }));

/** A run without a result. */
export const endWithout = (errorMessage: string) =>
  ({ status: "error", costCents: 0, output: "", errorMessage, toolChain: [] }) as const;

/** Says why a morning's result is missing. */
export const CUT_OFF = "Corvane was closed, or signed out, during this run.";
const STOPPED = "The run was stopped.";

export const alreadyRunning = () => refuseCommand("ROUTINE_RUNNING", "This routine is running already.");

interface ComputerRun {
  readonly host: RoutineHost<Answer>;
  readonly startedAt: string;
  readonly signal: AbortSignal;
  /** The user's own word, after which the run has failed. */
  readonly stop: AbortSignal;
  /** Nobody waits for it, so it can. */
  readonly isScheduled: boolean;
}

/** One run with this computer's models. Throws only when the signal has ended it. */
export async function runOnComputer(
  routine: RoutineDocument,
  { host, startedAt, signal, stop, isScheduled }: ComputerRun,
): Promise<RoutineRun> {
  const end = AbortSignal.any([signal, stop]);
  const patience = isScheduled ? askWithinBudget : undefined;
  const purse = { limitUsd: routine.budgetCentsPerRun / 100, spentUsd: 0 };
  const running = payFrom(purse, () => executeRoutine(routine, host, end, patience));
  const outcome = await running.catch((failure) => {
    if (signal.aborted) throw failure;
    return { status: "error", errorMessage: STOPPED } as const;
  });
  // Not rounded: most runs cost less than a cent, and a paid one must not read as free.
  const costCents = 100 * purse.spentUsd;
  if (outcome.status === "error") return { startedAt, ...endWithout(outcome.errorMessage), costCents };
  const { status, output, answer } = outcome;
  return {
    startedAt,
    status,
    costCents,
    output,
    errorMessage: "",
    toolChain: chainOf(answer),
  };
}

export function createRoutineRunner(options: {
  store: RoutineStore;
  host: RoutineHost<Answer>;
  now: () => number;
  /** The account that is signed in, if any. */
  findAccount?: () => string | undefined;
}) {
  const { store, host, now, findAccount = () => undefined } = options;
  const running = new Map<string, AbortController>();
  const closing = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  /** The routine is looked up anew: the user may have edited or deleted the routine while it ran. */
  function record(id: string, run: RoutineRun): void {
    const found = store.find(id);
    if (!found) return;
    const { runningSince: _, ...routine } = found;
    store.addRun(id, run);
    store.put({ ...routine, lastRunAt: run.startedAt, lastStatus: run.status });
  }
  for (const { id, runningSince } of store.list())
    if (runningSince) record(id, { startedAt: runningSince, ...endWithout(CUT_OFF) });

  async function run(
    id: string,
    isScheduled: boolean,
    signal: AbortSignal,
    answeredHere = store.get(id).answeredHere,
  ): Promise<RoutineRun> {
    if (running.has(id)) throw alreadyRunning();
    const [routine, startedAt, stop] = [store.get(id), isoDate(now()), new AbortController()];
    const owner = findAccount();
    // The next start finds a run that is cut off now.
    store.put({ ...routine, runningSince: startedAt });
    running.set(id, stop);
    try {
      const done = await runOnComputer(routine, {
        host: { ...host, findLocal: () => answeredHere ?? host.findLocal?.() },
        startedAt,
        signal: AbortSignal.any([signal, closing.signal]),
        stop: stop.signal,
        isScheduled,
      });
      return { ...done, ...(owner && { owner }) };
    } catch (failure) {
      // Whoever has asked for it waits no longer.
      if (!closing.signal.aborted) record(id, { startedAt, ...endWithout(STOPPED) });
      throw failure;
    } finally {
      running.delete(id);
    }
  }

  async function runScheduled({ id, deliveries }: Routine): Promise<void> {
    const done = await run(id, true, closing.signal);
    const undelivered =
      done.status === "success" && deliveries.length > 0
        ? `This computer cannot deliver by ${deliveries.join(", ")}. The result is kept here.`
        : done.errorMessage;
    record(id, { ...done, errorMessage: undelivered });
  }

  /** Starts what is due, a run that the computer slept through included, and gives the time of the next. */
  function startDueRuns(): number {
    let soonest = now() + LOOK_AGAIN_MS;
    for (const routine of store.list()) {
      if (!routine.enabled || !routine.nextRunAt) continue;
      if (Date.parse(routine.nextRunAt) <= now()) {
        schedule(routine);
        runScheduled(routine).catch((failure) => {
          if (!closing.signal.aborted && !isCodedError(failure))
            host.log(`A routine failed: ${messageOf(failure)}`);
        });
      }
      const next = Date.parse(store.find(routine.id)?.nextRunAt ?? "");
      if (next < soonest) soonest = next;
    }
    return soonest;
  }

  function wake(): void {
    clearTimeout(timer);
    if (closing.signal.aborted) return;
    let next = now() + LOOK_AGAIN_MS;
    try {
      next = startDueRuns();
    } catch (failure) {
      // A run leaves the schedule before it starts, which a full disk may refuse.
      host.log(`Routines that are due wait a minute: ${messageOf(failure)}`);
    }
    timer = setTimeout(wake, Math.max(next - now(), 1_000)).unref();
  }

  function schedule(routine: Routine): Routine {
    const { nextRunAt: _, ...rest } = routine;
    const next = rest.enabled ? nextRun(rest.schedule, rest.timezone, now()) : undefined;
    const scheduled = { ...rest, ...(next && { nextRunAt: next }) };
    store.put(scheduled);
    return scheduled;
  }

  wake();
  return {
    async runNow(id: string, signal: AbortSignal, answeredHere?: AnsweredHere): Promise<RoutineRun> {
      const done = await run(id, false, signal, answeredHere);
      record(id, done);
      return done;
    },
    isRunning: (id: string): boolean => running.has(id),
    stop: (id: string): void => running.get(id)?.abort(),
    /** Who enables it decides anew who answers it. */
    setEnabled(id: string, enabled: boolean, answeredHere?: AnsweredHere): Routine {
      const reader = enabled && { answeredHere };
      const changed = schedule({ ...store.get(id), ...reader, enabled, updatedAt: isoDate(now()) });
      wake();
      return changed;
    },
    close(): void {
      closing.abort();
      clearTimeout(timer);
    },
  };
}
