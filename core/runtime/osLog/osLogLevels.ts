/** How severe a failure is, in the words of each system's own log. */

export interface SeverityLevel {
  readonly name: "fatal" | "error" | "warn" | "info" | "debug";
  readonly severity: SeverityLevel["name"];
  readonly severityNumber: number;
  readonly syslog: number;
  readonly syslogKeyword: string;
  readonly windowsEventType: "Error" | "Warning" | "Information";
  readonly macOsLogType: string;
  readonly androidPriority: number;
  readonly label: string;
}

const level = (
  name: SeverityLevel["name"],
  severityNumber: number,
  syslog: number,
  syslogKeyword: string,
  windowsEventType: SeverityLevel["windowsEventType"],
  macOsLogType: string,
  androidPriority: number,
): SeverityLevel =>
  Object.freeze({
    name,
    severity: name,
    severityNumber,
    syslog,
    syslogKeyword,
    windowsEventType,
    macOsLogType,
    androidPriority,
    label: name.toUpperCase(),
  });

/** Most severe first. */
export const ERROR_LEVELS = Object.freeze({
  fatal: level("fatal", 24, 2, "crit", "Error", "fault", 7),
  error: level("error", 17, 3, "err", "Error", "error", 6),
  warn: level("warn", 13, 4, "warning", "Warning", "default", 5),
  info: level("info", 9, 6, "info", "Information", "info", 4),
  debug: level("debug", 5, 7, "debug", "Information", "debug", 3),
});
export { ERROR_LEVELS as SEVERITY_LEVELS };

const OTHER_NAMES: Record<string, SeverityLevel["name"]> = {
  critical: "fatal",
  crit: "fatal",
  err: "error",
  warning: "warn",
  information: "info",
  trace: "debug",
};

const named = (text: string): SeverityLevel | undefined => {
  const name = Object.hasOwn(OTHER_NAMES, text) ? OTHER_NAMES[text] : text;
  return Object.values(ERROR_LEVELS).find((level) => level.name === name);
};

export function resolveSeverity(levelOrNumber: unknown, fallback = "error"): SeverityLevel {
  if (typeof levelOrNumber === "number" && Number.isFinite(levelOrNumber)) {
    const least = [21, 17, 13, 9, Number.NEGATIVE_INFINITY].findIndex((from) => levelOrNumber >= from);
    return Object.values(ERROR_LEVELS)[least] as SeverityLevel;
  }
  return named(String(levelOrNumber).trim().toLowerCase()) ?? named(fallback) ?? ERROR_LEVELS.error;
}
