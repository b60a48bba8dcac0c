/**
 * One browser process: which program, as which user, with which flags; its start, its end, and the clear
 * errors of a start that fails.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { chownSync, copyFileSync, existsSync, realpathSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { CodedError } from "#node/errors.ts";
import { type Connection, connect } from "./client.ts";
import { clearLock, isRoot, NOBODY, prepareProfile, profileFolder } from "./profile.ts";

export interface Browser extends Connection {
  readonly pid: number;
  /** Ends it in order, so that it writes what it holds; ends the process group when it does not. */
  end(): Promise<void>;
  readonly ended: Promise<void>;
}

/** Where the browser keeps the key of its cookies: in the keyring, or, badly hidden, in its own program. */
export type PasswordStore = "gnome-libsecret" | "basic";

export interface BrowserOptions {
  /** The user's data folder; the profile lies in it. */
  userData: string;
  profile: string;
  flags: readonly string[];
  chromium?: string;
  headless?: boolean;
  passwordStore?: PasswordStore;
  /** Told of the process at once: its window may appear before its first answer. */
  onSpawn?: (pid: number) => void;
  /** How long the first answer may take, in milliseconds. */
  patience?: number;
}

const USUAL_PLACES = [
  "/usr/lib/chromium/chromium",
  "/usr/lib/chromium-browser/chromium-browser",
  "/usr/lib64/chromium-browser/chromium-browser",
  "/opt/google/chrome/chrome",
];

/** The program itself, not the wrapper of the distribution, which adds flags and loads extensions. */
export function findChromium(wanted?: string): string {
  if (wanted) {
    if (existsSync(wanted)) return wanted;
    throw new CodedError("BROWSER_MISSING", `There is no browser at ${wanted}.`);
  }
  const onPath = (process.env.PATH ?? "").split(delimiter).map((folder) => join(folder, "chromium"));
  // A snap, as Ubuntu's is, may not write into the user's data folder.
  const isUsable = (path: string) => existsSync(path) && realpathSync(path) !== "/usr/bin/snap";
  const found = [...USUAL_PLACES, ...onPath].find(isUsable);
  if (found) return found;
  throw new CodedError(
    "BROWSER_MISSING",
    "Corvane Desktop shows its window with Chromium, and Chromium was not found. Install it (on Debian: sudo apt-get install chromium; on Ubuntu, Google Chrome in its place) and start again.",
  );
}

/** Keeps the browser from looking for updates, suggestions and the like. */
const QUIET = [
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-client-side-phishing-detection",
  "--disable-component-extensions-with-background-pages",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-field-trial-config",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  "--metrics-recording-only",
  "--no-default-browser-check",
  "--no-first-run",
  "--no-pings",
  "--no-service-autorun",
];
const UNWANTED_FEATURES = [
  "AutofillServerCommunication",
  "CertificateTransparencyComponentUpdater",
  "DialMediaRouteProvider",
  "InterestFeedContentSuggestions",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationGuideModelDownloading",
  "OptimizationHints",
  "Translate",
  // Pages behind the address bar, which no window of the application shows. Each window would load them anew.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

function environment(folder: string): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, CHROME_DESKTOP: "corvane-desktop.desktop" };
  if (!isRoot()) return env;
  for (const name of Object.keys(env)) if (/^(XDG_|DBUS_)/.test(name)) delete env[name];
  const authority = process.env.XAUTHORITY ?? join(homedir(), ".Xauthority");
  if (process.env.DISPLAY && existsSync(authority)) {
    env.XAUTHORITY = join(folder, "Xauthority");
    rmSync(env.XAUTHORITY, { force: true });
    copyFileSync(authority, env.XAUTHORITY);
    chownSync(env.XAUTHORITY, NOBODY, NOBODY);
  }
  return { ...env, HOME: folder, XDG_RUNTIME_DIR: folder, DBUS_SESSION_BUS_ADDRESS: "disabled:" };
}

function endGroup(child: ChildProcess): void {
  try {
    if (child.pid) process.kill(-child.pid, "SIGKILL");
  } catch {
    // The group has ended by itself.
  }
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const program = findChromium(options.chromium);
  const folder = profileFolder(options.userData, options.profile);
  // At login, where the application may start by itself, the computer is as busy as ever.
  const patience = options.patience ?? 120_000;
  await clearLock(folder, patience);
  prepareProfile(options.userData, folder);

  const features = options.flags.filter((flag) => flag.startsWith("--disable-features="));
  const disabled = [
    ...UNWANTED_FEATURES,
    ...features.map((flag) => flag.slice("--disable-features=".length)),
  ];
  const args = [
    `--user-data-dir=${folder}`,
    "--remote-debugging-pipe",
    // A locked keyring would keep the first request waiting for an answer from the user.
    `--password-store=${options.passwordStore ?? "basic"}`,
    ...QUIET,
    `--disable-features=${disabled.join()}`,
    ...(options.headless ? ["--headless=new"] : []),
    ...options.flags.filter((flag) => !features.includes(flag)),
  ];
  const child = spawn(program, args, {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // A group of its own, so that its helpers can be ended with it.
    detached: true,
    env: environment(folder),
    ...(isRoot() ? { uid: NOBODY, gid: NOBODY, cwd: folder } : {}),
  });
  if (child.pid !== undefined) options.onSpawn?.(child.pid);
  let said = "";
  child.stderr?.on("data", (chunk: Buffer) => {
    said = (said + chunk).slice(-4_000);
  });
  const outputEnded = new Promise<void>((resolve) => child.once("close", () => resolve()));
  const ended = new Promise<void>((resolve) => {
    child.once("exit", () => resolve());
    child.once("error", () => resolve());
  });
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable);

  const silence = new AbortController();
  try {
    await Promise.race([
      connection.browser.send("Browser.getVersion"),
      sleep(patience, undefined, { signal: silence.signal }).then(() =>
        Promise.reject(
          new CodedError(
            "BROWSER_SILENT",
            `Chromium was started and did not answer within ${patience / 1_000} seconds.`,
          ),
        ),
      ),
    ]);
  } catch (failure) {
    endGroup(child);
    if (!connection.closed) throw failure;
    // What it complained of may still be on its way.
    await Promise.race([outputEnded, sleep(500, undefined, { ref: false })]);
    throw startFailure(said);
  } finally {
    silence.abort();
  }

  return Object.assign(connection, {
    pid: child.pid as number,
    ended,
    async end() {
      connection.browser.send("Browser.close").catch(() => {});
      await Promise.race([ended, sleep(3_000, undefined, { ref: false })]);
      endGroup(child);
    },
  });
}

function startFailure(said: string): CodedError {
  if (/No usable sandbox|user namespace|setuid_sandbox/i.test(said))
    return new CodedError(
      "BROWSER_SANDBOX_MISSING",
      "Chromium can't build its sandbox on this system. Install it (on Debian: sudo apt-get install chromium-sandbox) and start again.",
    );
  const reason = said.trim().split("\n").at(-1) ?? "";
  return new CodedError("BROWSER_START_FAILED", `Chromium ended while it was starting. ${reason}`.trim());
}
