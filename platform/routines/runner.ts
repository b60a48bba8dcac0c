/** Carries routines out, when their time has come or when the user asks. */
import { isCodedError, messageOf } from "../../core/shared/errors.ts";
import { readPublicPage } from "../agents/publicPage.ts";
import { isoDate, refuse } from "../commands.ts";
import type { Actions } from "../daemon/services/actions.ts";
import type { Answer, Assistant } from "../daemon/services/assistant.ts";
import type { Outgoing } from "../daemon/services/outgoing.ts";
import { nextRun, type RoutineInput } from "./document.ts";
import type { Routine, RoutineRun, RoutineStore } from "./store.ts";

/**
 * Runs routines: it gathers their inputs, asks the model with these as context and stores the
 * outcome with the routine. `runNow` and the timer both go through `run`, which keeps one routine
 * from running twice at once and ties each run to `closing`. A single timer leads to `wake`, which
 * starts what is due and sets the timer again. `schedule` stores the next time but leaves the
 * timer alone, so `setEnabled` calls `wake` after it.
 */
const OUTPUT_MAX = 40_000;
/**
 * Holds for each input by itself, so three long ones can make a context of about 60,000
 * characters.
 */
const INPUT_MAX = 20_000;
/** Longer timers overflow, and the computer's clock may be set meanwhile. */
const LONGEST_SLEEP_MS = 15 * 60_000;

/**
 * Rounds the sum, not each call: two calls of 0.004 dollars make 0.8 and so 1 cent, where rounding
 * each would give 0.
 */
const centsOf = ({ calls }: Answer) =>
  Math.round(100 * calls.reduce((total, { costUsd }) => total + costUsd, 0));

const chainOf = ({ calls }: Answer) =>
  calls.map(({ vendor, modelId }, at) => ({
    stepId: `step-${at + 1}`,
    role: "executor",
    vendor,
    model: modelId,
    actionName: "answer",
    status: "completed",
    summary: `${modelId} answered.`,
  }));

export function createRoutineRunner(options: {
  store: RoutineStore;
  assistant: Assistant;
  actions: Actions;
  outgoing: Pick<Outgoing, "admitPage">;
  now: () => number;
  log: (message: string) => void;
}) {
  const { store, assistant, actions, outgoing, now, log } = options;
  const running = new Set<string>();
  const closing = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  async function readInput({ type, url = "", query = "", maxItems }: RoutineInput, signal: AbortSignal) {
    if (type === "web" || type === "rss")
      return `From ${url}:\n${await readPublicPage(url, { signal, onRequest: outgoing.admitPage })}`;
    const action = actions.find(type === "memory" ? "read_context_memory" : "search_web");
    const found = await action?.run({ query, maxItems }, signal);
    return `About “${query}”:\n${JSON.stringify(found)}`;
  }

  async function carryOut(routine: Routine, signal: AbortSignal): Promise<RoutineRun> {
    const startedAt = isoDate(now());
    try {
      // Inputs are read at the same time but keep their order. If one fails, the run fails and the
      // model is not asked.
      const inputs = await Promise.all(routine.inputs.map((input) => readInput(input, signal)));
      const answer = await assistant.askModel({
        prompt: routine.prompt,
        context: inputs.map((text) => text.slice(0, INPUT_MAX)).join("\n\n"),
        mode: "single",
        budgetUsd: routine.budgetCentsPerRun / 100,
        signal,
      });
      return {
        startedAt,
        status: "success",
        costCents: centsOf(answer),
        output: answer.content.slice(0, OUTPUT_MAX),
        errorMessage: "",
        toolChain: chainOf(answer),
      };
    } catch (failure) {
      // A cancelled run is thrown on, not turned into a result, so neither caller gets as far as
      // `record`.
      if (signal.aborted) throw failure;
      // A coded error's message goes to the user as it is; the text of another one goes to the
      // log, and the user reads a general sentence.
      const coded = isCodedError(failure);
      if (!coded) log(`The routine ${routine.dwpId} failed: ${messageOf(failure)}`);
      const errorMessage = coded ? failure.message : "The routine could not be completed.";
      return { startedAt, status: "error", costCents: 0, output: "", errorMessage, toolChain: [] };
    }
  }

  /** `changes` are looked up anew: the user may have edited or deleted the routine while it ran. */
  function record(id: string, run: RoutineRun): void {
    const routine = store.find(id);
    if (!routine) return;
    store.addRun(id, run);
    store.put({ ...routine, lastRunAt: run.startedAt, lastStatus: run.status });
  }

  async function run(id: string, signal: AbortSignal): Promise<RoutineRun> {
    if (running.has(id)) throw refuse("ROUTINE_RUNNING", "This routine is running already.");
    // Nothing is awaited between the check and this line, so two calls cannot both get past it.
    running.add(id);
    try {
      // The `await` matters: without it `finally` would free the id while the routine was still
      // running.
      return await carryOut(store.get(id), AbortSignal.any([signal, closing.signal]));
    } finally {
      running.delete(id);
    }
  }

  async function runScheduled({ id, deliveries }: Routine): Promise<void> {
    const done = await run(id, closing.signal);
    // A run with deliveries stays a "success" and keeps its output; the note about them takes the
    // place of the error message.
    const undelivered =
      done.status === "success" && deliveries.length > 0
        ? `This computer cannot deliver by ${deliveries.join(", ")}. The result is kept here.`
        : done.errorMessage;
    record(id, { ...done, errorMessage: undelivered });
  }

  /** Starts what is due, a run that the computer slept through included, and sleeps until the next. */
  function wake(): void {
    // `setEnabled` calls this while a timer is pending; without clearing it, two chains of timers
    // would go on side by side.
    clearTimeout(timer);
    if (closing.signal.aborted) return;
    let soonest = now() + LONGEST_SLEEP_MS;
    for (const routine of store.list()) {
      if (!routine.enabled || !routine.nextRunAt) continue;
      if (Date.parse(routine.nextRunAt) <= now()) {
        // Moves the next time on before the run starts. Otherwise a `wake` during a long run would
        // find the routine due again.
        schedule(routine);
        // Not awaited, so a slow routine does not hold up the others. If the user has the same
        // routine running, the refusal is coded and passes silently, and this time is skipped.
        runScheduled(routine).catch((failure) => {
          if (!closing.signal.aborted && !isCodedError(failure))
            log(`A routine failed: ${messageOf(failure)}`);
        });
      }
      // Read again, because `schedule` may just have replaced it. Without a next time this is NaN,
      // which is not less than anything and leaves `soonest` alone.
      const next = Date.parse(store.find(routine.id)?.nextRunAt ?? "");
      if (next < soonest) soonest = next;
    }
    // If the next routine is due in 40 minutes it sleeps 15 and looks again; if in 200 ms, it
    // sleeps a full second. The timer does not keep the process alive.
    timer = setTimeout(wake, Math.max(soonest - now(), 1_000)).unref();
  }

  function schedule(routine: Routine): Routine {
    // The old time is taken out first, so a routine that is disabled, or has no further run, is
    // stored without one.
    const { nextRunAt: _, ...rest } = routine;
    const next = rest.enabled ? nextRun(rest.schedule, rest.timezone, now()) : undefined;
    const scheduled = { ...rest, ...(next && { nextRunAt: next }) };
    store.put(scheduled);
    return scheduled;
  }

  wake();
  return {
    async runNow(id: string, signal: AbortSignal): Promise<RoutineRun> {
      // A failed run comes back as a result with status "error" and is recorded too. The next
      // scheduled time stays as it is.
      const done = await run(id, signal);
      record(id, done);
      return done;
    },
    setEnabled(id: string, enabled: boolean): Routine {
      // The next time is counted from now, so enabling a routine does not make up for times that
      // passed while it was off.
      const changed = schedule({ ...store.get(id), enabled, updatedAt: isoDate(now()) });
      wake();
      return changed;
    },
    close(): void {
      // Cancels the runs under way, and a later `wake` sees the signal and sets no new timer.
      closing.abort();
      clearTimeout(timer);
    },
  };
}
