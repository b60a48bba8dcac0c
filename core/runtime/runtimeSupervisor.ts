/**
 * Keeps the Driftwell runtime daemon running while the application does. A daemon that answers already is
 * used and left alone, and another one started once it is gone; one that this process started is started again when it
 * dies, within a limit, and ended when the application quits.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { closeSync, existsSync, mkdirSync, openSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { hasDiskRoom } from "#node/diskRoom.ts";
import { CodedError, NEWER_DATA, NEWER_DATA_EXIT } from "#node/errors.ts";
import { relativePathWithin } from "#node/relativePathWithin.ts";
import type { SpawnLike } from "../shared/child.ts";

const READINESS_POLL_MS = 100;
const ROOM_POLL_MS = 5_000;
const FOUND_POLL_MS = 5_000;
/** How long a daemon that starts slowly is left to it. The window works without it meanwhile. */
const SLOW_START_MS = 120_000;
/** So often in a row it is then silent before it counts as dead. One that is at work may be late once, and would lose that work. */
const LAST_LOOKS = 20;

const DAEMON_MISSING = "Corvane's local service is missing.";
const START_FAILED = "Corvane's local service could not be started.";
const EXITED_EARLY = "Corvane's local service exited during startup.";
const DATA_IS_NEWER =
  "Your data on this computer was used by a newer version of Corvane, which this one can't read. Start the newer one.";
const NOT_READY = "Corvane's local service did not become ready in time.";

export function resolveRuntimePath(options: {
  override?: string | undefined;
  isPackaged: boolean;
  resourcesPath: string;
  repoRoot: string;
  runtimeName: string;
}): string {
  const { override, isPackaged, resourcesPath, repoRoot, runtimeName } = options;
  if (isPackaged) return join(resourcesPath, "runtime", runtimeName);
  if (override) {
    const path = resolve(override);
    if (relativePathWithin(repoRoot, path)) return path;
  }
  return join(repoRoot, "build/runtime", runtimeName);
}

export interface RuntimeSupervisorOptions<Status extends { daemonConnected: boolean }> {
  runtimePath?: string;
  logPath?: string;
  statusProvider: () => Promise<Status>;
  startupTimeoutMs?: number;
  restartDelayMs?: number;
  maxRestarts?: number;
  restartWindowMs?: number;
  spawnImpl?: SpawnLike;
  now?: () => number;
  wait?: (ms: number) => Promise<void>;
  /** False while the disk is full. */
  hasRoom?: () => boolean;
  schedule?: (task: () => void, ms: number) => void;
}

interface Daemon {
  process: ChildProcess;
  failed: boolean;
  exited: boolean;
  watched: boolean;
}

const daemonEnvironment = (env: NodeJS.ProcessEnv) => ({
  ...env,
  DRIFTWELL_HOST: "corvane-desktop",
  BUN_OPTIONS: [env.BUN_OPTIONS, "--use-system-ca"].filter(Boolean).join(" "),
});

export function createRuntimeSupervisor<Status extends { daemonConnected: boolean; message?: string }>(
  options: RuntimeSupervisorOptions<Status>,
) {
  const {
    runtimePath,
    logPath,
    statusProvider,
    startupTimeoutMs = 10_000,
    restartDelayMs = 1_000,
    maxRestarts = 3,
    restartWindowMs = 600_000,
    spawnImpl = spawn,
    now = Date.now,
    wait = (ms) => new Promise((done) => setTimeout(done, ms)),
    hasRoom = () => !logPath || hasDiskRoom(dirname(logPath)),
    schedule = (task, ms) => void setTimeout(task, ms).unref(),
  } = options;
  let daemon: Daemon | undefined;
  let stopped = false;
  let restarts: number[] = [];
  let watchesFound = false;

  /** A clock that was set back must not make a wait longer. */
  const passed = (since: number, ms: number) => {
    const elapsed = now() - since;
    return elapsed < 0 || elapsed >= ms;
  };

  function start(path: string): Daemon {
    const output = () => {
      if (!logPath) return "ignore";
      mkdirSync(dirname(logPath), { recursive: true, mode: 0o700 });
      return openSync(logPath, "a", 0o600);
    };
    const streams: (number | "ignore")[] = [];
    try {
      streams.push(output(), output());
      const child = spawnImpl(path, [], {
        env: daemonEnvironment(process.env),
        stdio: ["ignore", ...streams],
        windowsHide: true,
      });
      const started: Daemon = { process: child, failed: false, exited: false, watched: false };
      child.on("error", () => {
        started.failed = true;
      });
      child.on("exit", () => {
        started.exited = true;
        if (started.watched) restartAfterCrash(started);
      });
      return started;
    } finally {
      for (const stream of streams) if (typeof stream === "number") closeSync(stream);
    }
  }

  function restartAfterCrash(crashed: Daemon) {
    if (stopped || daemon !== crashed) return;
    daemon = undefined;
    restarts = restarts.filter((time) => !passed(time, restartWindowMs));
    if (restarts.length >= maxRestarts) return;
    restarts.push(now());
    schedule(() => {
      if (!stopped) ensureStarted().catch(() => {});
    }, restartDelayMs);
  }

  /** A daemon that a full disk kept from starting is started once the user has freed some space. */
  function startWhenThereIsRoom(): void {
    if (hasRoom()) return;
    schedule(() => {
      if (stopped) return;
      if (hasRoom()) ensureStarted().catch(() => {});
      else startWhenThereIsRoom();
    }, ROOM_POLL_MS);
  }

  /** Nobody tells when a daemon ends that another process started, such as a window that has crashed since. */
  function watchFound(): void {
    if (watchesFound) return;
    watchesFound = true;
    schedule(async () => {
      watchesFound = false;
      if (stopped || daemon) return;
      const { daemonConnected } = await ensureStarted().catch(() => ({ daemonConnected: false }));
      // It may only have been too busy to answer: a second one ends at once then.
      if (!daemonConnected && !daemon) watchFound();
    }, FOUND_POLL_MS);
  }

  /**
   * On a computer that is busy, as after it was switched on, a daemon answers late: it goes on starting, and whoever
   * asks for it later finds it. One that never answers is ended, which counts as a crash.
   */
  function leaveToStart(slow: Daemon): void {
    slow.watched = true;
    if (slow.exited) restartAfterCrash(slow);
    schedule(async () => {
      for (let looks = 0; looks < LAST_LOOKS; looks++) {
        if (stopped || daemon !== slow) return;
        const { daemonConnected } = await statusProvider().catch(() => ({ daemonConnected: false }));
        if (daemonConnected) return;
        await wait(READINESS_POLL_MS);
      }
      if (!stopped && daemon === slow) slow.process.kill("SIGKILL");
    }, SLOW_START_MS);
  }

  function endDaemon(): boolean {
    const ended = daemon;
    daemon = undefined;
    return ended !== undefined && !ended.exited && !ended.failed && ended.process.kill("SIGTERM");
  }

  /** Fails when a newer version has used the daemon's data: a window beside it would misread its own as well. */
  async function ensureStarted(): Promise<Status & { owned: boolean }> {
    const found = await statusProvider();
    if (found.daemonConnected && !daemon && !stopped) watchFound();
    if (found.daemonConnected || stopped) return { ...found, owned: false };
    const without = (message: string) => {
      daemon = undefined;
      startWhenThereIsRoom();
      return { ...found, owned: false, message };
    };
    if (!runtimePath || !existsSync(runtimePath)) return without(DAEMON_MISSING);
    let started: Daemon;
    try {
      started = start(runtimePath);
    } catch {
      return without(START_FAILED);
    }
    daemon = started;
    const startedAt = now();
    while (!stopped && !passed(startedAt, startupTimeoutMs)) {
      if (started.failed) return without(START_FAILED);
      if (started.process.exitCode === NEWER_DATA_EXIT) throw new CodedError(NEWER_DATA, DATA_IS_NEWER);
      if (started.exited) {
        // An earlier one may still be ending, and hold the data.
        restartAfterCrash(started);
        return without(EXITED_EARLY);
      }
      const status = await statusProvider();
      if (status.daemonConnected) {
        started.watched = true;
        if (started.exited) restartAfterCrash(started);
        return { ...status, owned: true };
      }
      await wait(READINESS_POLL_MS);
    }
    if (!stopped) leaveToStart(started);
    return { ...found, owned: false, message: NOT_READY };
  }

  return {
    ensureStarted,
    ownsRuntime: () => daemon !== undefined && !daemon.exited && !daemon.failed,
    stop() {
      stopped = true;
      return endDaemon();
    },
  };
}
