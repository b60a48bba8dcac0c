/*
 * Runs real Chromium processes, and small shell scripts in their place, to check how a browser
 * starts, fails, loses a helper and ends. The tests share one temporary data folder, made before
 * the first and removed after the last, and keep apart by the profile or subfolder they use. What
 * a browser leaves running is read from /proc rather than asked of the browser, so this needs
 * Linux.
 */
import { execFile, spawn } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findChromium, startBrowser } from "./browser.ts";
import { watchGraphics } from "./graphics.ts";
import { createPlainWindow } from "./plainWindow.ts";
import { profileFolder, removeProfiles } from "./profile.ts";
import { temporaryFolder, until } from "./testing/testShell.ts";

let userData: string;
beforeAll(() => {
  userData = temporaryFolder();
});
afterAll(() => {
  removeProfiles(userData);
  rmSync(userData, { recursive: true, force: true });
});

/**
 * With 1.5 seconds of patience in place of the default 120, a program that never answers fails the
 * start quickly.
 */
const start = (profile: string, chromium?: string) =>
  startBrowser({ userData, profile, headless: true, flags: [], chromium, patience: 1_500 });

/** A program in place of the browser. */
function program(name: string, script: string): string {
  const file = join(userData, name);
  writeFileSync(file, `#!/bin/sh\n${script}\n`);
  chmodSync(file, 0o755);
  // As root, startBrowser runs the program as another user, who must be able to enter this folder
  // as well as run the file.
  chmodSync(userData, 0o755);
  return file;
}

/** Processes that belong to the browser of a profile, helpers included. */
function processesOf(profile: string): number[] {
  const groups = new Map<number, number>();
  const leaders = new Set<number>();
  for (const name of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    try {
      // The text after the program's name starts with state, parent and group: "4243 (chromium) S
      // 4242 4242 0" leaves "S 4242 4242 0", whose third word is the group 4242.
      const group = Number(readFileSync(`/proc/${name}/stat`, "utf8").split(") ")[1]?.split(" ")[2]);
      groups.set(Number(name), group);
      if (readFileSync(`/proc/${name}/cmdline`, "utf8").includes(profileFolder(userData, profile)))
        leaders.add(group);
    } catch {
      // It has ended meanwhile.
    }
  }
  // Filtered only after the whole pass, since a helper may be read before the process that names
  // the profile folder. A helper counts through its group, even if its own arguments don't mention
  // the folder.
  return [...groups].filter(([, group]) => leaders.has(group)).map(([pid]) => pid);
}

test("says that the browser is missing, silent, broken or without a sandbox", async () => {
  await expect(start("a", join(userData, "none"))).rejects.toMatchObject({ code: "BROWSER_MISSING" });
  // The sleeping program holds the pipes open without answering, so the timer decides the race,
  // not a closed connection.
  await expect(start("b", program("silent", "exec sleep 60"))).rejects.toMatchObject({
    code: "BROWSER_SILENT",
  });
  expect(processesOf("b")).toEqual([]);
  // Its exit closes the pipes, and the start then fails with the last line of what it wrote to
  // stderr.
  await expect(start("c", program("broken", "echo no such library >&2; exit 3"))).rejects.toMatchObject({
    code: "BROWSER_START_FAILED",
    message: expect.stringContaining("no such library"),
  });
  await expect(start("d", program("bare", "echo No usable sandbox! >&2; exit 1"))).rejects.toMatchObject({
    code: "BROWSER_SANDBOX_MISSING",
  });
});

test("starts on a profile that a renamed or crashed computer left locked, not on one in use", async () => {
  const folder = profileFolder(userData, "locked");
  mkdirSync(folder, { recursive: true });
  const lock = (holder: string) => {
    // A symbolic link can't be made over an existing one, so the lock of the previous round goes
    // first.
    rmSync(join(folder, "SingletonLock"), { force: true });
    symlinkSync(holder, join(folder, "SingletonLock"));
  };
  // The second number belongs to another program by now.
  for (const holder of ["old-name-4242", `${hostname()}-${process.pid}`]) {
    lock(holder);
    // Called directly, not through start, because a real browser may need more than 1.5 seconds to
    // answer.
    const browser = await startBrowser({ userData, profile: "locked", headless: true, flags: [] });
    await browser.end();
  }
  // The script waits for a line that never comes, so it stays alive, with the profile folder among
  // its arguments as a browser would have it.
  const ending = spawn(program("ending", "read line"), [`--user-data-dir=${folder}`]);
  lock(`${hostname()}-${ending.pid}`);
  // For a moment after its start, the system knows a program without its arguments.
  await until(async () => readFileSync(`/proc/${ending.pid}/cmdline`, "utf8").includes(folder));
  await expect(start("locked")).rejects.toMatchObject({ code: "BROWSER_PROFILE_IN_USE" });
  ending.kill();
});

test("without an X server, makes a window small that is to be hidden, and large enough again", async () => {
  const flags = ["--app=data:text/html,<title>Plain</title>"];
  const browser = await startBrowser({ userData, profile: "plain", headless: true, flags });
  const window = createPlainWindow(browser);
  const bounds = async () => {
    const { targetInfos } = await browser.browser.send("Target.getTargets");
    const targetId = targetInfos.find(({ type }) => type === "page")?.targetId;
    return (await browser.browser.send("Browser.getWindowForTarget", { targetId })).bounds;
  };
  window.hide();
  await until(async () => (await bounds()).windowState === "minimized");
  window.show();
  await until(async () => (await bounds()).windowState === "normal");
  window.setMinimumSize(960, 640);
  // The height of 300 is below the minimum and becomes 640, while the width of 1,100 exceeds 960
  // and stays.
  window.resized?.(1_100, 300);
  await until(async () => (await bounds()).height === 640);
  expect(await bounds()).toMatchObject({ width: 1_100, height: 640 });
  await browser.end();
});

test("notices that the graphics process was lost", async () => {
  const browser = await startBrowser({ userData, profile: "graphics", headless: true, flags: [] });
  const graphics = async () =>
    (await browser.browser.send("SystemInfo.getProcessInfo")).processInfo.find(({ type }) => type === "GPU")
      ?.id;
  const first = await until(graphics);
  let losses = 0;
  watchGraphics(browser, () => void losses++, 100);
  // With the graphics process still alive nothing may be counted, so the loss seen later comes
  // from the kill.
  await new Promise((resolve) => setTimeout(resolve, 250));
  expect(losses).toBe(0);
  process.kill(first, "SIGKILL");
  await until(() => losses > 0);
  await browser.end();
  removeProfiles(userData);
  expect(existsSync(profileFolder(userData, "graphics"))).toBe(false);
});

test("leaves no process behind when the application is killed", async () => {
  const core = spawn(
    process.execPath,
    ["--import", "tsx", join(import.meta.dirname, "testing/testOrphan.ts"), userData, findChromium()],
    { stdio: ["ignore", "pipe", "inherit"] },
  );
  await new Promise((resolve) => core.stdout.once("data", resolve));
  // Shows that the browser and its helpers are really found; otherwise the empty list below would
  // prove nothing.
  expect(processesOf("orphan").length).toBeGreaterThan(3);
  // SIGKILL can't be caught, so the application gets no chance to end the browser, which runs in a
  // process group of its own.
  core.kill("SIGKILL");
  await until(() => processesOf("orphan").length === 0, 8_000);
});

test("keeps its profile while other applications start and go", async () => {
  const program = join(import.meta.dirname, "testing/testStarts.ts");
  const starts = ["a", "b", "c", "d"].map((name) =>
    promisify(execFile)(process.execPath, ["--import", "tsx", program, join(userData, name)]),
  );
  // The four run at the same time, each with its own data folder; one that exits with an error
  // rejects its promise and fails the test.
  await Promise.all(starts);
  for (const name of ["a", "b", "c", "d"]) removeProfiles(join(userData, name));
});
