/*
 * Runs the supervisor against real child processes. A shell script in a fresh temporary folder
 * plays the daemon, and files in that folder carry the state between script and test: `ready`
 * means that it answers, `pid` says which process to signal, and the log gets a line when it
 * starts to serve. Some tests pass their own `schedule`, which collects delayed tasks in an array
 * to be run by hand, so that waits of seconds or minutes cost no time. `supervise` keeps the
 * latest supervisor in a shared variable for the assertions and the cleanup.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRuntimeSupervisor, resolveRuntimePath } from "./runtimeSupervisor.ts";

let folder: string;
let supervisor: ReturnType<typeof createRuntimeSupervisor> | undefined;
const inFolder = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "supervisor-"));
});
afterEach(() => {
  // Stopping comes first, or a daemon would sleep on for up to 60 seconds after its folder is
  // gone. Only the latest supervisor is reached here, so a test that makes a second one while a
  // daemon runs has to stop the first itself.
  supervisor?.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** A daemon that answers while the file `ready` holds its process id. */
function writeDaemon(body: string) {
  // The mode given to `writeFileSync` counts only for a file that it creates. Without the removal,
  // a script written over one with mode 0o600 would stay impossible to execute.
  rmSync(inFolder("daemon"), { force: true });
  writeFileSync(inFolder("daemon"), `#!/bin/sh\ncd '${folder}'\n${body}\n`, { mode: 0o755 });
}
/**
 * `pid` is written before `ready`, so a test that sees the answer can read the id. `exec` puts the
 * sleep in the shell's place under the same id, so a signal to that id leaves no child behind.
 */
const SERVES = 'echo "$DRIFTWELL_HOST $BUN_OPTIONS"; echo $$ > pid; touch ready; exec sleep 60';

const supervise = (options: Partial<Parameters<typeof createRuntimeSupervisor>[0]> = {}) => {
  supervisor = createRuntimeSupervisor({
    runtimePath: inFolder("daemon"),
    logPath: inFolder("logs/runtime.log"),
    // The file outlives the process that made it. A test that kills the daemon and expects a new
    // one removes `ready` first, or the supervisor would find an answer and start nothing.
    statusProvider: async () => ({ daemonConnected: existsSync(inFolder("ready")) }),
    restartDelayMs: 20,
    ...options,
  });
  return supervisor;
};
const daemonPid = () => Number(readFileSync(inFolder("pid"), "utf8"));
const runs = (pid: number) => {
  try {
    // Signal 0 is not delivered, it only checks that the process exists, and throws when it does
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
/**
 * One line is one start. The trim drops the last line break, which would otherwise count as one
 * more; an empty log still gives 1.
 */
const starts = () => readFileSync(inFolder("logs/runtime.log"), "utf8").trim().split("\n").length;

test("uses a daemon that answers already, and starts one only when that is gone", async () => {
  writeDaemon(SERVES);
  // An answer with no process of the supervisor's behind it, as from a daemon that another process
  // started.
  writeFileSync(inFolder("ready"), "");
  const scheduled: (() => void)[] = [];
  const schedule = (task: () => void) => void scheduled.push(task);
  expect(await supervise({ schedule }).ensureStarted()).toEqual({ daemonConnected: true, owned: false });
  scheduled.shift()?.();
  // The first look found the daemon still there and planned the next, so the emptied queue holds
  // one task again. The log is opened only for a start, which is why its absence proves that there
  // was none.
  await vi.waitFor(() => expect(scheduled).toHaveLength(1));
  expect(existsSync(inFolder("logs/runtime.log"))).toBe(false);
  rmSync(inFolder("ready"));
  scheduled.shift()?.();
  await vi.waitFor(() => expect(supervisor?.ownsRuntime()).toBe(true));
  await vi.waitFor(() => expect(existsSync(inFolder("ready"))).toBe(true));
});

test("starts the daemon with its environment and log, and ends it", async () => {
  writeDaemon(SERVES);
  // The variable has to be set before the start, because the environment is put together at the
  // spawn: "--smol" and "--use-system-ca" are joined with a space.
  vi.stubEnv("BUN_OPTIONS", "--smol");
  expect(await supervise().ensureStarted()).toMatchObject({ owned: true });
  vi.unstubAllEnvs();
  expect(readFileSync(inFolder("logs/runtime.log"), "utf8")).toBe("corvane-desktop --smol --use-system-ca\n");
  expect(supervisor?.ownsRuntime()).toBe(true);
  expect(supervisor?.stop()).toBe(true);
  await vi.waitFor(() => expect(runs(daemonPid())).toBe(false));
});

test("says why no daemon answers", async () => {
  expect(await supervise().ensureStarted()).toMatchObject({
    owned: false,
    message: "Corvane's local service is missing.",
  });
  // The file exists now, so it is not missing, but it cannot be executed: the spawn fails instead.
  writeFileSync(inFolder("daemon"), "", { mode: 0o600 });
  expect(await supervise().ensureStarted()).toMatchObject({
    message: "Corvane's local service could not be started.",
  });
  writeDaemon("exit 0");
  expect(await supervise().ensureStarted()).toMatchObject({
    message: "Corvane's local service exited during startup.",
  });
  // This exit code is looked at before the plain exit, and makes the call reject where the other
  // cases return a message.
  writeDaemon("exit 78");
  await expect(supervise().ensureStarted()).rejects.toThrow("was used by a newer version");
});

test("leaves a daemon that starts slowly to it, and ends one that never answers", async () => {
  // This script waits for `ready` instead of making it, so the test decides when the daemon
  // answers.
  writeDaemon(`echo $$ > pid; while [ ! -e ready ]; do sleep 0.05; done; exec sleep 60`);
  const scheduled: (() => void)[] = [];
  const schedule = (task: () => void) => void scheduled.push(task);
  const tooLate = { owned: false, message: "Corvane's local service did not become ready in time." };
  expect(await supervise({ startupTimeoutMs: 300, schedule }).ensureStarted()).toMatchObject(tooLate);
  // The result said `owned: false` because nothing answered, yet the child was kept and is still
  // the supervisor's to end.
  expect(supervisor?.ownsRuntime()).toBe(true);
  writeFileSync(inFolder("ready"), "");
  expect(await supervisor?.ensureStarted()).toMatchObject({ daemonConnected: true });
  // Runs the late check, which returns at its first look because `ready` exists. The 50 ms after
  // it would let a wrong kill show.
  scheduled.shift()?.();
  await new Promise((done) => setTimeout(done, 50));
  expect(runs(daemonPid())).toBe(true);
  supervisor?.stop();
  rmSync(inFolder("ready"));

  // A clock that is set back makes the wait no longer.
  const times = [3_600_000];
  // The first call gives 3,600,000 as the start, later ones 0. The elapsed time is then
  // -3,600,000, which counts as passed, so the loop ends before its first look.
  const silent = supervise({ now: () => times.pop() ?? 0, schedule });
  expect(await silent.ensureStarted()).toMatchObject(tooLate);
  await vi.waitFor(() => expect(runs(daemonPid())).toBe(true));
  const pid = daemonPid();
  scheduled.shift()?.();
  await vi.waitFor(() => expect(runs(pid)).toBe(false));
  // The kill counts as a crash, so its exit puts a restart into the queue.
  await vi.waitFor(() => expect(scheduled).toHaveLength(1));
});

test("a daemon that has started slowly is not ended for being late once", async () => {
  writeDaemon(`echo $$ > pid; while [ ! -e ready ]; do sleep 0.05; done; exec sleep 60`);
  const scheduled: (() => void)[] = [];
  let isBusy = false;
  const statusProvider = async () => {
    const daemonConnected = existsSync(inFolder("ready")) && !isBusy;
    // Only the first look after `isBusy` is set goes unanswered. The next comes about 100 ms later
    // and finds the daemon, well within the 300 ms that the test waits.
    isBusy = false;
    return { daemonConnected };
  };
  const schedule = (task: () => void) => void scheduled.push(task);
  await supervise({ startupTimeoutMs: 300, statusProvider, schedule }).ensureStarted();
  await vi.waitFor(() => expect(runs(daemonPid())).toBe(true));
  writeFileSync(inFolder("ready"), "");
  isBusy = true;
  scheduled.shift()?.();
  await new Promise((done) => setTimeout(done, 300));
  expect(runs(daemonPid())).toBe(true);
});

test("starts the daemon once there is room on the disk again", async () => {
  writeDaemon(`[ -e room ] || exit 1; ${SERVES}`);
  const scheduled: (() => void)[] = [];
  const later = () => scheduled.shift()?.();
  const hasRoom = () => existsSync(inFolder("room"));
  // The failed start leaves two tasks in this order: the restart after the early exit, then the
  // look for room on the disk.
  await supervise({ hasRoom, schedule: (task) => void scheduled.push(task) }).ensureStarted();
  later();
  expect(supervisor?.ownsRuntime()).toBe(false);
  writeFileSync(inFolder("room"), "");
  later();
  await vi.waitFor(() => expect(existsSync(inFolder("ready"))).toBe(true));
});

test("starts a crashed daemon three times and then gives up", async () => {
  writeDaemon(SERVES);
  await supervise().ensureStarted();
  for (const count of [2, 3, 4]) {
    rmSync(inFolder("ready"));
    process.kill(daemonPid(), "SIGKILL");
    await vi.waitFor(() => expect(starts()).toBe(count));
    await vi.waitFor(() => expect(supervisor?.ownsRuntime() && existsSync(inFolder("ready"))).toBe(true));
    // The supervisor watches the daemon only once it has seen its answer.
    await new Promise((done) => setTimeout(done, 150));
  }
  // Three restarts are on record, all within the window of 600,000 ms, so 3 >= 3 ends the attempts
  // and the log stays at four lines.
  process.kill(daemonPid(), "SIGKILL");
  await new Promise((done) => setTimeout(done, 200));
  expect(starts()).toBe(4);
  expect(supervisor?.ownsRuntime()).toBe(false);
});

test("starts the daemon again where an earlier one was still ending", async () => {
  // Only the first run exits, since it leaves `ended` behind. The restart that follows needs no
  // second call of `ensureStarted`.
  writeDaemon(`[ -e ended ] || { touch ended; exit 1; }; ${SERVES}`);
  expect(await supervise().ensureStarted()).toMatchObject({ daemonConnected: false });
  await vi.waitFor(() => expect(supervisor?.ownsRuntime() && existsSync(inFolder("ready"))).toBe(true));
});

test("crashes further apart than the window are always mended; a stop in between is final", async () => {
  let now = 0;
  writeDaemon(SERVES);
  const scheduled: (() => void)[] = [];
  await supervise({ now: () => now, schedule: (task) => void scheduled.push(task) }).ensureStarted();
  for (let count = 1; count <= 5; count += 1) {
    rmSync(inFolder("ready"));
    process.kill(daemonPid(), "SIGKILL");
    await vi.waitFor(() => expect(scheduled).toHaveLength(count));
    if (count === 5) break;
    // 660,000 ms is more than the window of 600,000, so the earlier restart is dropped from the
    // record and the limit of three is never reached in five crashes.
    now += 660_000;
    scheduled.at(-1)?.();
    await vi.waitFor(() => expect(existsSync(inFolder("ready"))).toBe(true));
    await new Promise((done) => setTimeout(done, 150));
  }
  supervisor?.stop();
  // The restart was planned before the stop, so the task itself has to notice the stop when it
  // runs.
  scheduled.at(-1)?.();
  await new Promise((done) => setTimeout(done, 100));
  expect(existsSync(inFolder("ready"))).toBe(false);
});

// A packaged application ignores the override. Otherwise it must lie inside the repository:
// "..tools" is a plain folder name there and not a step up, "/application" only begins with the
// same letters, and "/app" is the root itself.
test.each([
  [{ isPackaged: true, override: "/app/else/dw-daemon" }, "/resources/runtime/dw-daemon"],
  [{ isPackaged: false }, "/app/build/runtime/dw-daemon"],
  [{ isPackaged: false, override: "/app/..tools/dw-daemon" }, "/app/..tools/dw-daemon"],
  [{ isPackaged: false, override: "/app" }, "/app/build/runtime/dw-daemon"],
  [{ isPackaged: false, override: "/application/dw-daemon" }, "/app/build/runtime/dw-daemon"],
  [{ isPackaged: false, override: "/dw-daemon" }, "/app/build/runtime/dw-daemon"],
])("finds the daemon for %o", (options, path) => {
  const places = { resourcesPath: "/resources", repoRoot: "/app", runtimeName: "dw-daemon" };
  expect(resolveRuntimePath({ ...places, ...options })).toBe(path);
});
