/**
 * The core process's own failures, where the system keeps application errors: one JSON line in a file of the
 * user's log folder, and the same record for the system's log through its command-line tool. Nothing leaves
 * the machine, and logging never fails its caller.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { startQuietly } from "../../shared/child.ts";
import {
  CORVANE_DESKTOP_ERROR_CATALOG,
  type ErrorCatalogEntry,
  INTERNAL_ERROR_ENTRY,
} from "./osLogCatalog.ts";
import { resolveSeverity, type SeverityLevel } from "./osLogLevels.ts";
import { redactSensitiveErrorText } from "./osLogRedaction.ts";

const APP_NAME = "CorvaneDesktop";
const MAX_SUMMARY = 900;
const MAX_ENTRIES = 200;
const NATIVE_LIMIT_MS = 2_500;
/** A burst of failures must not become a burst of processes. */
const MAX_NATIVE_AT_ONCE = 8;

interface Severe {
  severity?: unknown;
  level?: unknown;
}

export interface LogEntry extends Severe {
  code?: string;
  catalogCode?: string;
  title?: string;
  message?: string;
}

export interface LogOverrides extends Severe {
  force?: boolean;
  catalogCode?: string;
  platform?: string;
  title?: string;
  message?: string;
  hint?: string;
}

export function catalogCodeToEventId(catalogCode?: string): { eventId: number; eventCreateId: number } {
  const digits = /\d{3,4}$/.exec(catalogCode ?? "")?.[0];
  const eventId = digits === undefined ? 9001 : Number(digits);
  return { eventId, eventCreateId: ((eventId - 1) % 999) + 1 };
}

export function buildNativeOsLogCommand(
  entry: LogEntry,
  { appName = APP_NAME, platform = process.platform as string, pid = process.pid }: Partial<LogContext> = {},
) {
  const { catalogCode = INTERNAL_ERROR_ENTRY.catalogCode, title = "Error", message = "" } = entry;
  const level = resolveSeverity(entry.severity ?? entry.level);
  const text = `${redactSensitiveErrorText(title)}: ${redactSensitiveErrorText(message)}`;
  const summary = `[${catalogCode}] ${level.label} ${text}`.slice(0, MAX_SUMMARY);
  if (platform === "win32") {
    const { eventId, eventCreateId } = catalogCodeToEventId(catalogCode);
    const entryType = level.windowsEventType;
    const args = ["/ID", String(eventCreateId), "/L", "APPLICATION", "/T", entryType.toUpperCase()];
    args.push("/SO", appName, "/D", summary);
    const subsystem = "WindowsEventLog";
    return { platform, subsystem, command: "eventcreate", args, eventId, eventCreateId, entryType, summary };
  }
  const args = ["-p", `user.${level.syslogKeyword}`, "-t", `${appName}[${pid}]`, summary];
  const mac = platform === "darwin";
  return {
    platform: platform || "linux",
    subsystem: mac ? "macOSUnifiedLog" : "LinuxSyslogJournald",
    command: mac ? "/usr/bin/logger" : "logger",
    args,
    syslogPriority: level.syslog,
    summary,
  };
}

function defaultLogFile(appName: string, platform: string, env = process.env): string {
  const home = homedir() || tmpdir();
  if (platform === "win32")
    return join(env.LOCALAPPDATA || join(home, "AppData/Local"), appName, "logs/system-error.log");
  if (platform === "darwin") return join(home, "Library/Logs", appName, "system-error.log");
  const state = env.XDG_STATE_HOME || join(home, ".local/state");
  return join(state, appName.toLowerCase(), "logs/system-error.log");
}

interface LogContext {
  appName: string;
  platform: string;
  pid: number;
}

function recordOf(
  entry: ErrorCatalogEntry,
  level: SeverityLevel,
  given: LogEntry,
  overrides: LogOverrides,
  context: LogContext,
) {
  const catalogCode = overrides.catalogCode ?? given.catalogCode ?? entry.catalogCode;
  const { eventId, eventCreateId } = catalogCodeToEventId(catalogCode);
  const message = redactSensitiveErrorText(overrides.message ?? given.message ?? entry.message);
  return Object.freeze({
    timestamp: new Date().toISOString(),
    ...context,
    code: entry.code,
    catalogCode,
    level: level.name,
    severity: level.severity,
    severityLabel: level.label,
    severityNumber: level.severityNumber,
    syslogPriority: level.syslog,
    windowsEventType: level.windowsEventType,
    osEventId: eventId,
    eventCreateId,
    category: entry.category,
    title: overrides.title ?? given.title ?? entry.title,
    message,
    hint: overrides.hint ?? entry.hint,
    nativeCommand: buildNativeOsLogCommand(
      { level: level.name, catalogCode, title: overrides.title ?? entry.title, message },
      context,
    ),
  });
}

export type OsErrorLogRecord = ReturnType<typeof recordOf>;

export interface OsErrorLoggerOptions {
  appName?: string;
  platform?: string;
  minSeverity?: unknown;
  logFilePath?: string;
  dispatchNative?: boolean;
}

export class OsSystemErrorLogger {
  /** The last records, oldest first. */
  readonly entries: OsErrorLogRecord[] = [];
  readonly #appName: string;
  readonly #platform: string;
  readonly #minimum: SeverityLevel;
  readonly #file: string;
  readonly #dispatches: boolean;
  #running = 0;

  constructor(options: OsErrorLoggerOptions = {}) {
    this.#appName = options.appName ?? APP_NAME;
    this.#platform = options.platform ?? process.platform;
    this.#minimum = resolveSeverity(options.minSeverity, "warn");
    this.#file = options.logFilePath ?? defaultLogFile(this.#appName, this.#platform);
    this.#dispatches = options.dispatchNative ?? true;
  }

  write(codeOrEntry: string | LogEntry, overrides: LogOverrides = {}): OsErrorLogRecord | null {
    const given: LogEntry = typeof codeOrEntry === "string" ? { code: codeOrEntry } : codeOrEntry;
    const known = Object.hasOwn(CORVANE_DESKTOP_ERROR_CATALOG, given.code ?? "");
    const entry = (known && CORVANE_DESKTOP_ERROR_CATALOG[given.code as string]) || INTERNAL_ERROR_ENTRY;
    const level = resolveSeverity(
      overrides.severity ?? overrides.level ?? given.severity ?? given.level ?? entry.level,
    );
    if (!overrides.force && level.severityNumber < this.#minimum.severityNumber) return null;
    const record = recordOf(entry, level, given, overrides, {
      appName: this.#appName,
      platform: overrides.platform ?? this.#platform,
      pid: process.pid,
    });
    this.entries.push(record);
    if (this.entries.length > MAX_ENTRIES) this.entries.shift();
    this.#append(record);
    this.#dispatch(record.nativeCommand);
    return record;
  }

  #append(record: OsErrorLogRecord) {
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      appendFileSync(this.#file, `${JSON.stringify(record)}\n`);
    } catch {
      // No log may fail what it reports on.
    }
  }

  #dispatch({ command, args }: OsErrorLogRecord["nativeCommand"]) {
    if (!this.#dispatches || this.#running >= MAX_NATIVE_AT_ONCE) return;
    this.#running += 1;
    const ended = () => {
      this.#running -= 1;
    };
    startQuietly(command, args, { timeoutMs: NATIVE_LIMIT_MS }).then(
      (child) => child.once("exit", ended),
      ended,
    );
  }
}

export const defaultDesktopOsLogger = new OsSystemErrorLogger();
