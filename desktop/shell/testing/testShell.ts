/** What the tests of the desktop shell share: small pages, a shell on them, a display of their own. */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Shell, WindowOptions } from "#core/shell/types.ts";
import { type ChromiumShellOptions, createChromiumShell } from "../index.ts";

const SITE = "corvane.example";

export const WINDOW: WindowOptions = {
  title: "Corvane Desktop",
  width: 1_280,
  height: 800,
  minWidth: 960,
  minHeight: 640,
  isolationScript: `shell.expose("corvaneDesktop", {
    call: (payload) => shell.invoke("call", payload),
    onEvent: (heard) => shell.on("event", heard),
  });`,
};

/**
 * Each call makes a new folder, and nothing here removes it; that falls to the caller, as `end` of
 * a test shell does.
 */
export function temporaryFolder(): string {
  return mkdtempSync(join(tmpdir(), "corvane-shell-"));
}

export interface TestShell {
  readonly shell: Shell;
  readonly folder: string;
  readonly page: string;
  end(): Promise<void>;
}

/**
 * Names in `files` are paths below `renderer` and may hold folders, as "vendor-spa/app.js" does.
 * `options` is spread last, so it can replace any default, but a caller that passes its own `exit`
 * takes away the signal that `end` waits for.
 */
export async function startTestShell(
  files: Record<string, string>,
  options: Partial<ChromiumShellOptions> = {},
): Promise<TestShell> {
  const folder = temporaryFolder();
  for (const [name, text] of Object.entries(files)) {
    const file = join(folder, "renderer", name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  let ended = () => {};
  const end = new Promise<void>((resolve) => {
    ended = resolve;
  });
  const shell = await createChromiumShell({
    application: folder,
    resources: folder,
    userData: join(folder, "data"),
    packaged: false,
    developmentLaunch: false,
    rendererFolder: join(folder, "renderer"),
    site: SITE,
    headless: true,
    temporary: true,
    exit: ended,
    ...options,
  });
  return {
    shell,
    folder,
    page: join(folder, "renderer", "index.html"),
    // The folder holds the shell's user data, so it is removed only after the shell has called
    // `exit`.
    async end() {
      shell.quit();
      await end;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Resolves once `check` holds; the limit only ends what would never end. */
export async function until<T>(check: () => T | Promise<T>, patience = 20_000): Promise<NonNullable<T>> {
  const deadline = performance.now() + patience;
  for (;;) {
    // A falsy result such as 0, "" or false counts as not yet. The check runs at least once, even
    // with a patience of 0, and an error it throws ends the wait at once.
    const found = await check();
    if (found) return found as NonNullable<T>;
    if (performance.now() > deadline) throw new Error(`Still not so after ${patience} ms: ${check}`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

const end = (child: ChildProcess) =>
  new Promise<void>((resolve) => {
    // "exit" comes only once, so waiting for it on a child that has already ended would never
    // finish.
    if (child.exitCode !== null || child.signalCode !== null) return resolve();
    child.once("exit", () => resolve());
    child.kill();
  });

/** A display with a window manager, on the first free number; it becomes this process's display. */
export async function startDisplay(): Promise<{ end(): Promise<void> }> {
  const before = process.env.DISPLAY;
  const server = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  // With `-displayfd 1` the server picks the number and writes it to its output. The first of the
  // three events settles the promise, so the later exit in `end` changes nothing.
  const number = await new Promise<string>((resolve, reject) => {
    server.stdout.once("data", (line) => resolve(String(line).trim()));
    server.once("error", reject);
    server.once("exit", () => reject(new Error("Xvfb did not start.")));
  });
  process.env.DISPLAY = `:${number}`;
  const manager = spawn("openbox", { stdio: "ignore" });
  return {
    async end() {
      // The window manager is a client of the display, so it goes before the server.
      await end(manager);
      await end(server);
      // Assigning undefined to an environment variable would store the text "undefined".
      if (before === undefined) delete process.env.DISPLAY;
      else process.env.DISPLAY = before;
    },
  };
}
