/**
 * The runtime product ships one tray for all of its clients. It is reused when it runs, and started when it is
 * installed; this application never shows a tray icon of its own.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { settings } from "#node/settings.ts";
import { type SpawnLike, startQuietly } from "../shared/child.ts";

const SHARED_TRAY_PROCESS_NAMES = ["driftwell-tray", "driftwell-tray.exe", "driftwell.exe", "driftwell"];
/**
 * Running names are put in lower case before they are compared, so an entry with capitals would
 * never match.
 */
const OTHER_TRAY_PROCESS_NAMES: readonly string[] = settings.otherTrayProcesses;

export type TrayOwner = "unknown" | "other" | "shared" | "none";
/**
 * The action and the owner go together: a tray is reused only when the shared one runs, and
 * started only when none does.
 */
export type SharedTray = { action: "reuse"; owner: "shared" } | { action: "start"; owner: "none" };

type Exec = (command: string, args: string[]) => string;
const execText: Exec = (command, args) =>
  execFileSync(command, args, { encoding: "utf8", windowsHide: true, stdio: ["ignore", "pipe", "ignore"] });

interface ProcessOptions {
  platform?: string;
  exec?: Exec;
}

/**
 * Gives `undefined` when the listing fails, which callers must keep apart from an empty list: the
 * one means that nothing is known, the other that nothing runs.
 */
function listRunningProcessNames({ platform = process.platform, exec = execText }: ProcessOptions) {
  const windows = platform === "win32";
  try {
    const listing = windows ? exec("tasklist", ["/FO", "CSV", "/NH"]) : exec("ps", ["-axo", "comm="]);
    // On Windows the line `"driftwell.exe","77",…` is cut at the first `","` and loses its leading
    // quote, which leaves `driftwell.exe`. Elsewhere `/opt/Driftwell/DRIFTWELL-TRAY` becomes
    // `driftwell-tray`. The trim also takes the carriage return off.
    return listing
      .split("\n")
      .map((line) => line.trim())
      .map((line) => (windows ? line.split('","', 1)[0]?.replace(/^"/, "") : line.split("/").at(-1)))
      .map((name) => (name ?? "").toLowerCase())
      .filter((name) => name !== "");
  } catch {
    return undefined;
  }
}

export function detectTrayOwner(options: ProcessOptions = {}): TrayOwner {
  const names = listRunningProcessNames(options);
  if (!names) return "unknown";
  // The other tray is looked for first, so it counts as the owner even when a shared one runs
  // beside it.
  if (names.some((name) => OTHER_TRAY_PROCESS_NAMES.includes(name))) return "other";
  return names.some((name) => SHARED_TRAY_PROCESS_NAMES.includes(name)) ? "shared" : "none";
}

/** The usual case, and no fault. */
export const TRAY_NOT_INSTALLED = "the shared tray is not installed";

export function ensureSharedTray(
  options: ProcessOptions & { trayBinary?: string | undefined; spawnImpl?: SpawnLike },
): SharedTray {
  const owner = detectTrayOwner(options);
  if (owner === "shared") return { action: "reuse", owner };
  // "unknown" is refused like "other", since a second tray might appear beside one that could not
  // be seen.
  if (owner !== "none") throw new Error(`cannot start the shared tray while ${owner} owns the tray`);
  if (!options.trayBinary) throw new Error(TRAY_NOT_INSTALLED);
  const { spawnImpl } = options;
  // Nobody waits for the start, so its failure is swallowed here; it would otherwise be an
  // unhandled rejection.
  startQuietly(options.trayBinary, [], { detached: true, ...(spawnImpl && { spawnImpl }) }).catch(() => {});
  return { action: "start", owner };
}

export function resolveTrayBinary({
  env = process.env,
  platform = process.platform as string,
  home = homedir(),
  exists = existsSync,
} = {}): string | undefined {
  const chosen = env.DRIFTWELL_TRAY_BINARY;
  // A place that the user names is final: when nothing is there, the usual places are not tried.
  if (chosen) return exists(chosen) ? chosen : undefined;
  const binary =
    platform === "win32"
      ? join(env.LOCALAPPDATA ?? join(home, "AppData/Local"), "Driftwell/tray/driftwell-tray.exe")
      : platform === "darwin"
        ? join(home, "Library/Application Support/Driftwell/tray/driftwell-tray")
        : join(env.XDG_DATA_HOME ?? join(home, ".local/share"), "driftwell/tray/driftwell-tray");
  return exists(binary) ? binary : undefined;
}
