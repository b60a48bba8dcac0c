/**
 * Runs the account's routines with this computer's keys, and posts each run. A scheduled run is claimed from the
 * service first, which looks at the switch and hands it out once: without the service, no schedule runs here.
 */
import { randomUUID } from "node:crypto";
import type { ComputerRun, RoutineSource } from "#common/api/work/routines.ts";
import { isAccountCopy } from "#common/desktopChats.ts";
import { asRecord, capList, clampNumber, cutText } from "#common/normalise.ts";
import { isoDate } from "#node/commands.ts";
import { isCodedError, messageOf } from "#node/errors.ts";
import { parseRoutine } from "#node/routines/document.ts";
import type { RoutineHost } from "#node/routines/execute.ts";
import { type Answer, alreadyRunning, CUT_OFF, endWithout, runOnComputer } from "#node/routines/runner.ts";
import type { RoutineRun } from "#node/routines/store.ts";
import { ANSWER_TIMEOUT_MS } from "#node/vendors/patience.ts";
import type { Ask } from "../services/accountApi.ts";
import { refusalStatus } from "../services/accountService.ts";
import type { Services } from "../services.ts";
import { type AccountRoutines, readSource, readsSpending } from "./accountRoutines.ts";
import type { AccountRun } from "./accountRunStore.ts";

/** Longer timers overflow, and by then a pass has set another one. */
const LONGEST_TIMER_MS = 15 * 60_000;

const KEPT_PRIVATE =
  "The result stays on the computer that ran it, because of its privacy settings or because it draws on conversations that stay there.";

/** From here on, a result in the service's list may be only its beginning. */
const LONG_OUTPUT = 3_900;

const toPosted = (run: AccountRun): ComputerRun => ({
  id: run.id,
  status: run.status,
  started_at: run.startedAt,
  cost_cents: run.costCents,
  text: run.status === "error" ? run.errorMessage : run.isPrivate ? KEPT_PRIVATE : run.output,
  is_scheduled: run.isScheduled,
});

function readListedRun(value: unknown): RoutineRun & { id: string } {
  const run = asRecord(value);
  return {
    id: cutText(run.id, 64),
    startedAt: cutText(run.started_at, 64),
    status: run.status === "success" ? "success" : "error",
    costCents: clampNumber(run.cost_cents, 0, 1_000_000),
    output: cutText(run.output_preview, 4_000),
    errorMessage: cutText(run.error_message, 1_000),
    toolChain: [],
  };
}

export function createAccountRunner(
  { accountService, accountSync, history, privacy, now, log }: Services,
  routines: AccountRoutines,
  createHost: (instructions: string) => RoutineHost<Answer>,
) {
  const { runs } = routines;
  /** The run under way, by routine. */
  const running = new Map<string, { id: string; stop: AbortController }>();
  /** By routine. The service may have handed a run out without this computer's knowing. */
  const unansweredClaims = new Map<string, string>();
  let account = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  const isFinished = ({ id, routineId }: AccountRun) => running.get(routineId)?.id !== id;
  const isPrivate = () => privacy.isLocalOnly() || privacy.settings().cloudMode === "private";
  const listOwn = () => routines.list().filter(({ runner }) => runner === "this-computer");

  /**
   * Tells when a memory input finds a conversation that the account does not hold, such as a captured or imported one, or
   * one that a model on this computer has answered: the account delivers results by mail and to other programs.
   */
  function watchMemory(host: RoutineHost<Answer>, onLocalFinding: () => void): RoutineHost<Answer> {
    const isLocal = (id: string) =>
      !isAccountCopy(id) ||
      history.get(id)?.summary.source !== "cloud" ||
      history.findLocalModel(id) !== undefined;
    return {
      ...host,
      findAction(name) {
        const action = host.findAction(name);
        if (!action || name !== "read_context_memory") return action;
        return {
          ...action,
          async run(input, signal) {
            const reply = await action.run(input, signal);
            const ids = capList(asRecord(reply).memories, Infinity, (found) => String(asRecord(found).id));
            if (ids.some(isLocal)) onLocalFinding();
            return reply;
          },
        };
      },
    };
  }

  async function run(routineId: string, source: RoutineSource, isScheduled: boolean, signal: AbortSignal) {
    if (running.has(routineId)) throw alreadyRunning();
    const document = parseRoutine(source.yaml);
    const begun = {
      id: randomUUID(),
      routineId,
      startedAt: isoDate(now()),
      isScheduled,
      isPrivate: isPrivate(),
    };
    signal.throwIfAborted();
    // From its start, so that one which is cut off leaves a record too.
    runs.put({ ...begun, ...endWithout(CUT_OFF) });
    const stop = new AbortController();
    running.set(routineId, { id: begun.id, stop });
    try {
      const host = watchMemory(createHost(source.instructions), () => {
        begun.isPrivate = true;
      });
      const done = await runOnComputer(document, {
        host,
        startedAt: begun.startedAt,
        signal,
        stop: stop.signal,
        isScheduled,
      });
      signal.throwIfAborted();
      // The routine may have been deleted meanwhile.
      if (routines.find(routineId))
        runs.put({
          ...begun,
          ...done,
          isPrivate: begun.isPrivate || isPrivate(),
          // Whoever has stopped it knows, and needs no notice.
          isScheduled: isScheduled && !stop.signal.aborted,
        });
      return done;
    } finally {
      running.delete(routineId);
    }
  }

  /** A run that fails there is refused with its reason. */
  async function runAtService(id: string, signal: AbortSignal): Promise<RoutineRun> {
    const startedAt = isoDate(now());
    const { output, cost_cents } = await accountService.ask("POST /v1/routines/:id/run-now", {
      params: { id },
      signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_TIMEOUT_MS)]),
    });
    const costCents = clampNumber(cost_cents, 0, 1_000_000);
    return { startedAt, status: "success", costCents, output, errorMessage: "", toolChain: [] };
  }

  /** The service knows a run by its id, so one whose reply was lost can be posted again. */
  async function postRuns(ask: Ask, signal: AbortSignal): Promise<void> {
    for (const finished of runs.listUnposted().filter(isFinished)) {
      await ask("POST /v1/routines/:id/runs", {
        params: { id: finished.routineId },
        body: toPosted(finished),
      }).catch((failure) => {
        // A run that the service will never take must not hold up the later ones.
        if (refusalStatus(failure) !== 400 && refusalStatus(failure) !== 404) throw failure;
      });
      signal.throwIfAborted();
      runs.markPosted(finished.id);
    }
  }
  /** What fails here is left to the next pass. */
  const tryPostRuns = (signal: AbortSignal) => postRuns(accountService.ask, signal).catch(() => {});

  async function claim(ask: Ask, id: string): Promise<RoutineSource | null> {
    const repeatKey = unansweredClaims.get(id) ?? randomUUID();
    unansweredClaims.set(id, repeatKey);
    const { source } = await ask("POST /v1/routines/:id/claim", {
      params: { id },
      body: { runner_key: routines.runnerKey },
      repeatKey,
    }).catch((failure) => {
      if (refusalStatus(failure) !== undefined) unansweredClaims.delete(id);
      throw failure;
    });
    unansweredClaims.delete(id);
    return source;
  }

  async function startDueRuns(ask: Ask, signal: AbortSignal): Promise<boolean> {
    const isDue = ({ id, nextRunAt }: { id: string; nextRunAt: string }) =>
      Date.parse(nextRunAt) <= now() || unansweredClaims.has(id);
    // Whoever has switched a routine off meanwhile wants no run of it.
    for (const { id, enabled } of listOwn()) if (!enabled) unansweredClaims.delete(id);
    const due = listOwn().filter((routine) => isDue(routine) && !running.has(routine.id));
    for (const { id } of due) {
      const source = await claim(ask, id);
      if (source)
        run(id, readSource(source), true, signal).then(
          () => tryPostRuns(signal),
          (failure) =>
            signal.aborted || isCodedError(failure) || log(`A routine failed: ${messageOf(failure)}`),
        );
    }
    return due.length > 0;
  }

  /** Passes can be minutes apart, so a due time brings one forward. */
  function wakeAtNextRun(): void {
    clearTimeout(timer);
    const delays = listOwn().map(({ nextRunAt }) => Date.parse(nextRunAt) - now());
    const soonest = Math.min(...delays.filter((delay) => delay > 0));
    if (soonest < LONGEST_TIMER_MS) timer = setTimeout(accountSync.runNow, Math.max(soonest, 1_000)).unref();
  }

  function close(): void {
    clearTimeout(timer);
    account.abort();
  }

  accountSync.addStep({
    name: "routines",
    async run({ ask }) {
      const { signal } = account;
      await routines.refresh(ask);
      if (await startDueRuns(ask, signal)) await routines.refresh(ask);
      wakeAtNextRun();
      await postRuns(ask, signal);
    },
    forget() {
      close();
      account = new AbortController();
      unansweredClaims.clear();
      routines.forget();
    },
  });

  return {
    close,
    wakeAtNextRun,

    isRunning: (id: string): boolean => running.has(id),
    stop: (id: string): void => running.get(id)?.stop.abort(),

    async runNow(id: string, caller: AbortSignal): Promise<RoutineRun> {
      const { signal } = account;
      const [source, end] = [await routines.fetchSource(id), AbortSignal.any([caller, signal])];
      if (readsSpending(source.yaml)) return runAtService(id, end);
      const done = await run(id, source, false, end);
      await tryPostRuns(signal);
      return done;
    },

    /** The latest first. This computer's own record of a run holds more than the service's, and needs no connection. */
    async listRuns(id: string, limit: number): Promise<RoutineRun[]> {
      const listHere = () => runs.listLatest(id, limit).filter(isFinished);
      const posted = await routines.fetchRuns(id, limit).catch((failure) => {
        // An empty list would say that there were none.
        if (routines.find(id)?.lastRunAt && listHere().length === 0) throw failure;
      });
      const own = listHere();
      const others = capList(posted, limit, readListedRun).filter(
        (run) => !own.some((known) => known.id === run.id),
      );
      const whole = others.map(async (run) =>
        run.output.length < LONG_OUTPUT
          ? run
          : { ...run, output: await routines.fetchOutput(run.id).catch(() => run.output) },
      );
      return [...own, ...(await Promise.all(whole))]
        .sort((a, b) => b.startedAt.localeCompare(a.startedAt))
        .slice(0, limit);
    },
  };
}
