/*
 * Starts the core process against a fake shell, an event emitter in place of the process and a
 * temporary folder, then reads the outcome from what that shell recorded, such as windows, dialogs
 * and quits. `start` replaces the shared `shell` before the core runs, so a test can fire events
 * or quit while the start is still pending, and one that starts twice looks at the later shell.
 * The clean-up quits that last shell before it removes the folders.
 */
import { EventEmitter } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CoreOptions, startCore } from "./main.ts";
import { flushUsageLedgers } from "./runtime/usage/clickCounts.ts";
import { createFakeShell, type FakeShell, type FakeShellOptions } from "./shell/testing/fakeShell.ts";

let folder: string;
let shell: FakeShell;
let processLike: EventEmitter;
/**
 * Lies outside `folder`, so the clean-up has to remove it separately.
 */
const selfCheckFolder = join(tmpdir(), `corvane-desktop-smoke-${process.pid}`);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "core-"));
  processLike = new EventEmitter();
  for (const method of ["log", "warn", "error"] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(async () => {
  shell.quit();
  await new Promise(setImmediate);
  vi.restoreAllMocks();
  // A failed start sets the exit code of the real process, which would make the whole test run
  // fail.
  process.exitCode = undefined;
  // What is still to be written would bring the folders back when the process ends.
  flushUsageLedgers();
  for (const used of [folder, selfCheckFolder]) rmSync(used, { recursive: true, force: true });
});

/**
 * The empty `env` keeps the developer's own variables out of the core. `options` come last and can
 * replace any default of the shell; with `folder` as the application, a test can plant a daemon
 * under its build/runtime.
 */
function start({
  env = {},
  argv = ["node", "launch.js"],
  startService = async () => {},
  ...options
}: FakeShellOptions & Partial<CoreOptions> = {}) {
  shell = createFakeShell({
    userData: join(folder, "data"),
    application: folder,
    developmentLaunch: true,
    ...options,
  });
  return startCore({ shell, appVersion: "1.2.3", env, argv, processLike, startService });
}
const logged = () => vi.mocked(console.log).mock.calls.flat().join("\n");

test("opens one hidden window that shows itself with its first frame, and answers it", async () => {
  await start();
  const [window] = shell.created;
  expect(window?.options).toMatchObject({
    title: "Corvane Desktop",
    width: 1280,
    height: 800,
    minWidth: 960,
  });
  expect(window?.visible()).toBe(false);
  window?.fireWindow("first-frame");
  expect(window?.visible()).toBe(true);
  expect(logged()).toContain("[corvane-desktop] window-ready");
  expect(await shell.call("system.getVersion")).toEqual({ ok: true, data: { version: "1.2.3" } });
  const { data } = (await shell.call("system.getCapabilities")) as {
    data: { methods: { channel: string; available: boolean }[] };
  };
  const missing = data.methods.filter(({ available }) => !available).map(({ channel }) => channel);
  // Compared as a list, so that a failure names the unavailable channels.
  expect(missing).toEqual([]);
  await expect(shell.call("system.getVersion", undefined, { isMainFrame: false })).rejects.toThrow(
    "Unauthorized renderer frame",
  );
  // A development launch needs its script in the command, as an absolute path: "launch.js" is
  // resolved before it is registered.
  expect(shell.schemes).toEqual([
    { scheme: "corvane", command: [process.execPath, expect.stringMatching(/^\/.*launch\.js$/), "--"] },
  ]);
});

test("links that come early are followed once the window exists, the process's own first", async () => {
  // Not awaited: the core registers its listeners before its first pause, so both events below
  // arrive while there is no window and have to queue.
  const started = start({ argv: ["node", "launch.js", "--", "corvane://files"] });
  shell.fire("second-instance", ["node", "launch.js", "--", "corvane://chat"]);
  shell.fire("open-url", "corvane://memory");
  await started;
  expect(shell.created).toHaveLength(1);
  expect(shell.created[0]?.scripts.map((script) => script.split('"')[1])).toEqual([
    "/files",
    "/chat",
    "/memory",
  ]);
  shell.created[0]?.minimise();
  // Without a link nothing is routed, so the scripts stay at three, but the minimised window must
  // still come forward.
  shell.fire("second-instance", ["node", "launch.js"]);
  expect(shell.created[0]).toMatchObject({ scripts: { length: 3 } });
  expect(shell.created[0]?.focused()).toBe(true);
});

test("a start from the menu finds the service's data also where their folder was named from another one", async () => {
  // CORVANE_APP_URL is unset and therefore left out of the command, and the relative "data"
  // becomes absolute.
  await start({ env: { CORVANE_CLOUD_PORT: "4100", CORVANE_CLOUD_DATA: "data" } });
  expect(shell.schemes[0]?.command.slice(0, 3)).toEqual([
    "env",
    "CORVANE_CLOUD_PORT=4100",
    `CORVANE_CLOUD_DATA=${resolve("data")}`,
  ]);
});

test("a second instance leaves at once", async () => {
  await start({ firstInstance: false });
  expect([shell.quits, shell.created.length, shell.schemes.length]).toEqual([1, 0, 0]);
});

test("quitting opens no window any more, and starts no daemon", async () => {
  mkdirSync(join(folder, "build/runtime"), { recursive: true });
  // The file it touches proves that it ran. It then stays alive without answering, which holds the
  // start open; `exec` lets a signal reach the sleep itself.
  const daemon = `#!/bin/sh\ntouch '${folder}/daemon'\nexec sleep 30\n`;
  writeFileSync(join(folder, "build/runtime/dw-daemon"), daemon, { mode: 0o755 });
  let becomeReady = () => {};
  const early = start({
    ready: new Promise((resolve) => {
      becomeReady = resolve;
    }),
  });
  // Quits while the core still waits for the shell to be ready, so it returns before it creates a
  // supervisor.
  shell.quit();
  becomeReady();
  await early;
  expect(existsSync(join(folder, "daemon"))).toBe(false);

  const late = start();
  // Here the daemon already runs when the quit comes, so the check after `ensureStarted` has to
  // prevent the window.
  await vi.waitFor(() => expect(existsSync(join(folder, "daemon"))).toBe(true));
  shell.quit();
  await late;
  expect(shell.created).toHaveLength(0);
});

test("an error that nothing caught ends the process only as long as it has no window", async () => {
  // A shell that never gets ready keeps this start pending for good, which is why it is never
  // awaited.
  const starting = start({ ready: new Promise(() => {}) });
  processLike.emit("uncaughtException", new Error("Broken"));
  await vi.waitFor(() => expect([process.exitCode, shell.quits]).toEqual([1, 1]));
  void starting;

  await start();
  // The first start's listener hears this too, but it reports to its own shell; the counts below
  // belong to the second.
  processLike.emit("uncaughtException", new Error("Broken"));
  // Nothing signals that no report came, so the test gives one 50 ms to appear.
  await new Promise((done) => setTimeout(done, 50));
  expect([shell.quits, shell.dialogs.length]).toEqual([0, 0]);
});

test("the self-check has a data folder of its own and quits with its window", async () => {
  await start({ env: { CORVANE_SMOKE_TEST: "1" } });
  expect(shell.paths.userData).toBe(selfCheckFolder);
  expect([...shell.held]).toEqual([]);
  shell.created[0]?.userClose();
  // The core quits one turn after the last window has closed, so the count has to be waited for.
  await vi.waitFor(() => expect(shell.quits).toBe(1));
});

test("a start that fails says why and ends with a failure", async () => {
  // The address is resolved before the instance lock is asked for, so this fails before any window
  // exists.
  await start({ env: { CORVANE_APP_URL: "https://ann@app.example/?x" } });
  expect(shell.dialogs).toEqual([
    {
      kind: "error",
      options: {
        title: "Corvane Desktop could not start",
        message: "Corvane sign-in URL must use HTTPS or HTTP loopback.",
      },
    },
  ]);
  expect([process.exitCode, shell.quits, shell.created.length]).toEqual([1, 1, 0]);
});

test("a start that a full disk prevents says so in words", async () => {
  // The error carries its code as Node's own file errors do; the dialog must not show the raw
  // ENOSPC text.
  const full = Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" });
  await start({ startService: () => Promise.reject(full) });
  expect(shell.dialogs).toMatchObject([
    { options: { message: expect.stringMatching(/^The disk is full\./) } },
  ]);
});

test("a portable build leaves the link scheme alone; a development page comes without policies", async () => {
  const env = { PORTABLE_EXECUTABLE_FILE: "/usb/corvane", CORVANE_DEV_SERVER_URL: "http://localhost:5173/" };
  await start({ env });
  expect(shell.schemes).toEqual([]);
  expect(shell.created[0]?.url()).toBe("http://localhost:5173/");
  expect(shell.session().headersOf("http://localhost:5173/")).toEqual([]);
  // The next `start` replaces `shell`, and the clean-up quits only the last one.
  shell.quit();
  // A packaged build ignores the development server's address and loads the built page.
  await start({ env, packaged: true });
  expect(shell.created[0]?.url()).toMatch(/^file:/);
});

test("the window's page stays, and what leaves it goes to the system browser", async () => {
  await start();
  const [window] = shell.created;
  window?.openWindow("HTTPS://example.com/");
  // Neither a web address nor a link to the local mails, so it is dropped and missing from
  // `shell.external` below.
  window?.openWindow("mailto:ann@example.com");
  expect(window?.navigate("https://example.com/")).toBe(false);
  expect(window?.navigate(`${window.url()}#/vaults`)).toBe(true);
  // `false` marks a framed page: its sign-in address leaves for the browser, while the board stays
  // in the frame.
  expect(window?.navigate("https://app.corvane.example/login", false)).toBe(false);
  expect(window?.navigate("https://app.corvane.example/board", false)).toBe(true);
  expect(shell.external).toEqual(["HTTPS://example.com/", "https://app.corvane.example/login"]);
  const session = shell.session();
  // The microphone alone is granted; a request that adds video is refused, as is one that names no
  // media type.
  expect([session.permits("media", ["audio"]), session.permits("media", ["audio", "video"])]).toEqual([
    true,
    false,
  ]);
  expect([session.permits("media"), session.permits("clipboard-read")]).toEqual([false, true]);
  // The page's own policy has a lower-case name and must still be removed, or it would come first
  // here instead of the core's.
  const [[header, policy] = []] = session.headersOf("file:///x", [["content-security-policy", "none"]]);
  expect(header).toBe("Content-Security-Policy");
  expect(policy).toMatch(/^default-src 'self'; script-src 'self'; style-src 'self'; .*object-src 'none'/);
});
