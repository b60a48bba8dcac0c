/**
 * What the core process knows of the local work runner, a worker inside the daemon: whether it can take work,
 * what happens in its runs, and which folders it has been told it may touch.
 */

import { asRecord, cutText, oneOf } from "#common/normalise.ts";
import type { EventPayload } from "../../bridge/contract.ts";
import type { DaemonReply, DaemonSubscription, IpcClient } from "../driftwellIpcClient.ts";

export type RunnerStatus = EventPayload<"work.runnerChanged">;
/** From grant ids to the folders they stand for. */
export type GrantedRepos = Readonly<Record<string, string>>;

export const RUNNER_COMMANDS = {
  status: "WORK_RUNNER_STATUS",
  stopRun: "WORK_RUN_STOP",
  configure: "WORK_RUNNER_CONFIGURE",
  events: "WORK_RUNNER_EVENTS",
} as const;

export const RUNNER_STATES = [
  "unavailable",
  "offline",
  "online",
  "busy",
  "sleeping",
  "disconnected",
] as const;

const RUN_ID = /^[A-Za-z0-9_.:-]{1,128}$/;
const MAX_ACTIVE_RUNS = 10_000;

export function normalizeRunnerStatus(raw: unknown): RunnerStatus {
  const { state, activeRuns, message } = asRecord(raw);
  const runs = Number.isInteger(activeRuns) ? (activeRuns as number) : 0;
  return {
    state: oneOf(state, RUNNER_STATES, "offline"),
    activeRuns: Math.min(Math.max(runs, 0), MAX_ACTIVE_RUNS),
    message: cutText(message, 200),
  };
}

export function describeAvailability({ state }: Pick<RunnerStatus, "state">) {
  const local = state === "online" || state === "busy";
  return {
    cloud: { available: true, continuesAfterWindowClose: true },
    local: { available: local, continuesAfterWindowClose: local, stopsOnQuit: true },
  };
}

/** For whoever chooses where a task runs: what must stay here never leaves as a fallback. */
export function assertLocalOnlyNotRoutedToCloud(task: { executionTarget?: string }, target: string): void {
  if (task.executionTarget === "local" && target !== "local")
    throw new Error(
      "Local-only work cannot run in the cloud. Start the local runner or change the target explicitly.",
    );
}

export interface WorkRunnerOptions {
  readonly client: IpcClient;
  readonly emit?: (status: RunnerStatus) => void;
  readonly onRunEvent?: (event: DaemonReply) => void;
  /** The folders that may be used now. Asked whenever the daemon may not know them any more. */
  readonly grantedRepos?: () => Promise<GrantedRepos>;
  readonly pollMs?: number;
  readonly schedule?: (callback: () => void, ms: number) => unknown;
  readonly cancel?: (handle: unknown) => void;
}

export type WorkRunner = ReturnType<typeof createWorkRunner>;

export function createWorkRunner({
  client,
  emit = () => {},
  onRunEvent = () => {},
  grantedRepos,
  pollMs = 5_000,
  schedule = setInterval,
  cancel = (handle) => clearInterval(handle as NodeJS.Timeout),
}: WorkRunnerOptions) {
  let last: RunnerStatus = { state: "offline", activeRuns: 0, message: "" };
  let daemonLost = false;
  let asleep = false;
  let isStarted = false;
  let timer: unknown;
  let events: DaemonSubscription | undefined;
  let opening = false;
  /** The daemon may hold no grants, or withdrawn ones. */
  let grantsDue = false;
  /** Grows with every stop: what began before one may publish and open nothing after it. */
  let stops = 0;

  function publish(status: RunnerStatus): RunnerStatus {
    const { state, activeRuns, message } = status;
    if (state !== last.state || activeRuns !== last.activeRuns || message !== last.message) {
      last = { state, activeRuns, message };
      emit({ ...last });
    }
    return { ...last };
  }

  function overlaid(base: RunnerStatus): RunnerStatus {
    if (daemonLost)
      return { state: "disconnected", activeRuns: 0, message: "The local runner connection was lost." };
    if (asleep)
      return {
        state: "sleeping",
        activeRuns: base.activeRuns,
        message: "This computer is asleep; local work is paused.",
      };
    return base;
  }

  function closeEvents(): void {
    events?.close();
    events = undefined;
  }

  function loseDaemon(): RunnerStatus {
    daemonLost = true;
    grantsDue = true;
    resumePolling();
    closeEvents();
    return publish(overlaid(last));
  }

  async function openEvents(): Promise<void> {
    if (events || opening) return;
    opening = true;
    const begun = stops;
    try {
      const subscription = await client.subscribe(
        RUNNER_COMMANDS.events,
        {},
        (line) => {
          if (line.event === "WORK_RUNNER_EVENT") onRunEvent(line);
          else if (line.event === "WORK_RUNNER_CHANGED") void refresh();
        },
        {
          onClose() {
            events = undefined;
            grantsDue = true;
            resumePolling();
          },
        },
      );
      if (begun !== stops) return subscription.close();
      events = subscription;
      // From here on, a daemon that starts anew is noticed; until now it may have gone unseen.
      grantsDue = true;
    } catch {
      // The next successful poll tries again.
    } finally {
      opening = false;
    }
  }

  async function syncGrants(repos: GrantedRepos): Promise<RunnerStatus> {
    const begun = stops;
    const named = Object.fromEntries(
      Object.entries(repos).filter(([id, path]) => RUN_ID.test(id) && typeof path === "string"),
    );
    grantsDue = true;
    resumePolling();
    const reply = await client.request(RUNNER_COMMANDS.configure, {
      repos: named,
      enabled: Object.keys(named).length > 0,
    });
    grantsDue = false;
    if (begun !== stops) return { ...last };
    daemonLost = false;
    return publish(overlaid(normalizeRunnerStatus(reply)));
  }

  async function refresh(): Promise<RunnerStatus> {
    const begun = stops;
    resumePolling();
    let reply: DaemonReply;
    try {
      reply = await client.request(RUNNER_COMMANDS.status, {});
    } catch {
      return begun === stops ? loseDaemon() : { ...last };
    }
    if (begun !== stops) return { ...last };
    daemonLost = false;
    void openEvents();
    if (grantsDue && grantedRepos) {
      try {
        return await syncGrants(await grantedRepos());
      } catch {
        // Still due: the next poll sends them.
      }
      if (begun !== stops) return { ...last };
    }
    return publish(overlaid(normalizeRunnerStatus(reply)));
  }

  /** A daemon that is followed tells when a run begins, so a runner at rest need not be asked. */
  function poll(): void {
    if (!events || grantsDue || last.activeRuns > 0) void refresh();
    else pausePolling();
  }

  function resumePolling(): void {
    if (isStarted) timer ??= schedule(poll, pollMs);
  }

  function pausePolling(): void {
    if (timer !== undefined) cancel(timer);
    timer = undefined;
  }

  return {
    getStatus: () => ({ ...last, availability: describeAvailability(last) }),
    refresh,
    start(): Promise<RunnerStatus> {
      isStarted = true;
      return refresh();
    },
    stop(): RunnerStatus {
      stops++;
      isStarted = false;
      pausePolling();
      closeEvents();
      return publish({ state: "offline", activeRuns: 0, message: "The local runner was stopped." });
    },
    onSuspend(): RunnerStatus {
      asleep = true;
      return publish(overlaid(last));
    },
    onResume(): Promise<RunnerStatus> {
      asleep = false;
      return refresh();
    },
    onDaemonExit: loseDaemon,
    /** Work goes on without a window; only quitting ends it. */
    onWindowClosed: (): RunnerStatus => ({ ...last }),
    syncGrants,
    async stopRun(runId: string): Promise<{ runId: string; stopped: boolean }> {
      if (typeof runId !== "string" || !RUN_ID.test(runId)) throw new Error("A valid run id is required.");
      const { stopped } = await client.request(RUNNER_COMMANDS.stopRun, { runId });
      return { runId, stopped: stopped === true };
    },
  };
}
