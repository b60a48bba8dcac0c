/**
 * The one pass that keeps this computer in step with the signed-in account. It runs at the account's sync
 * interval, never with "Local only". Each kind of data adds a step, which writes only on a change.
 */
import { clampNumber, cutText } from "#common/normalise.ts";
import { isCodedError } from "#node/errors.ts";
import type { Ask } from "./accountApi.ts";
import type { AccountService } from "./accountService.ts";
import { createListeners } from "./listeners.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";

const DEFAULT_INTERVAL_MS = 30_000;
const SHORTEST_INTERVAL_MS = 10_000;
/** "Manual only" uploads no chat by itself, and still pulls. */
const MANUAL_INTERVAL_MS = 5 * 60_000;
/** At each start the daemon is up before the service. The wait doubles until it is the interval. */
const FIRST_RETRY_MS = 1_000;
/** A line over which nothing has come for so long is dead. */
const SILENCE_MS = 30_000;

export interface SyncPass {
  /** Fails once the account is left or "Local only" is on, so a late answer never reaches a step. */
  readonly ask: Ask;
  /** Aborted when `ask` begins to fail. A step that pauses between two writings looks at it before the next. */
  readonly signal: AbortSignal;
  readonly isManualOnly: boolean;
  /** Where the account wants a backup on this computer. */
  readonly backupFolder: string | undefined;
}

export interface SyncStep {
  /** For the log. */
  readonly name: string;
  run(pass: SyncPass): Promise<void>;
  /** Drops the copies of the account that was left. Writes nothing when there are none. */
  forget(): void;
}

export type AccountSync = ReturnType<typeof createAccountSync>;

export function createAccountSync(options: {
  session: Pick<Session, "status" | "onChange" | "isSignedOut">;
  privacy: Pick<Privacy, "isLocalOnly" | "onChange">;
  accountService: Pick<AccountService, "ask">;
  log: (message: string) => void;
}) {
  const { session, privacy, accountService, log } = options;
  const steps: SyncStep[] = [];
  let intervalMs = DEFAULT_INTERVAL_MS;
  let timer: NodeJS.Timeout | undefined;
  let current = new AbortController();
  let running = Promise.resolve();
  let queued: Promise<void> | undefined;
  let isStopped = false;
  let retryMs = FIRST_RETRY_MS;
  let isReachable = true;
  /** On a full disk, copies of an account that was left stay at first. The next account must not get them. */
  let hasLeftovers = false;
  const reachableChanges = createListeners();

  function setReachable(now: boolean): void {
    if (now === isReachable) return;
    isReachable = now;
    reachableChanges.notify();
  }

  function forgetCopies(): void {
    intervalMs = DEFAULT_INTERVAL_MS;
    hasLeftovers = false;
    for (const step of steps)
      try {
        step.forget();
      } catch (failure) {
        // Neither the sign-out nor the other steps may fail over it.
        hasLeftovers = true;
        log(`Dropping the copies of ${step.name} failed: ${String(failure)}`);
      }
  }

  /** Refusals and a service out of reach are ordinary: the next pass tries again. */
  function report(name: string, failure: unknown): void {
    if (!isCodedError(failure)) log(`Syncing ${name} failed: ${String(failure)}`);
  }

  async function runSteps(signal: AbortSignal): Promise<void> {
    const { authenticated } = await session.status();
    if (signal.aborted) return;
    if (session.isSignedOut() || hasLeftovers) forgetCopies();
    if (!authenticated || hasLeftovers || privacy.isLocalOnly()) return;
    const ask = (async (key, request) => {
      signal.throwIfAborted();
      const dead = new AbortController();
      const silence = setTimeout(() => dead.abort(), SILENCE_MS).unref();
      try {
        const reply = await (accountService.ask as (key: string, request: object) => Promise<unknown>)(key, {
          ...request,
          signal: AbortSignal.any([signal, request?.signal ?? dead.signal]),
          onPiece: () => silence.refresh(),
        });
        signal.throwIfAborted();
        return reply;
      } finally {
        clearTimeout(silence);
      }
    }) as Ask;
    const settings = await ask("GET /v1/sync/settings").catch((failure) => {
      if (!signal.aborted) setReachable(false);
      throw failure;
    });
    setReachable(true);
    const interval = clampNumber(settings.interval);
    const isManualOnly = interval === 0;
    intervalMs = isManualOnly ? MANUAL_INTERVAL_MS : Math.max(interval, SHORTEST_INTERVAL_MS);
    const backupFolder = cutText(settings.localStoragePath, 4_096) || undefined;
    for (const step of steps)
      await step.run({ ask, signal, isManualOnly, backupFolder }).catch((failure) => {
        signal.throwIfAborted();
        report(step.name, failure);
      });
  }

  function schedule(delayMs: number): void {
    clearTimeout(timer);
    if (!isStopped) timer = setTimeout(runNow, delayMs).unref();
  }

  /** A pass that a change of the account or the privacy settings cuts short begins again. */
  async function runPass(): Promise<void> {
    while (!isStopped) {
      clearTimeout(timer);
      const { signal } = current;
      await runSteps(signal).catch((failure) => signal.aborted || report("the account", failure));
      if (signal.aborted) continue;
      const delayMs = isReachable ? intervalMs : Math.min(retryMs, intervalMs);
      retryMs = isReachable ? FIRST_RETRY_MS : delayMs * 2;
      return schedule(delayMs);
    }
  }

  /** Answers after a whole pass that began after this call. Never fails. */
  function runNow(): Promise<void> {
    queued ??= running.then(() => {
      queued = undefined;
      return runPass();
    });
    running = queued;
    return queued;
  }

  function restart(): void {
    if (isStopped) return;
    current.abort();
    current = new AbortController();
    schedule(0);
  }

  session.onChange(() => {
    if (isStopped) return;
    restart();
    forgetCopies();
  });
  privacy.onChange(restart);

  return {
    runNow,
    /** Whether the service answered the last pass. */
    isReachable: () => isReachable,
    onReachableChange: reachableChanges.add,
    /** Steps run in the order in which they were added. */
    addStep: (step: SyncStep) => void steps.push(step),
    start: () => schedule(0),
    async stop(): Promise<void> {
      isStopped = true;
      clearTimeout(timer);
      current.abort();
      await running;
    },
  };
}
