/** What a member of a vault may do, until when and at which hours of the week. All times are UTC. */
import { isRecord } from "#common/normalise.ts";
import type { AccessWindow, AclAction, AclPolicy, AclVerdict } from "./types.ts";

/**
 * Each role repeats what the narrower one may do, so a check needs to look at a single row.
 */
const ALLOWED: Record<string, readonly string[]> = {
  read: ["read"],
  contribute: ["read", "contribute"],
  share: ["read", "contribute", "share"],
};
/**
 * The widest role's row doubles as the list of known actions and of known roles, which works only
 * while both go by the same names. A new role or action that is missing from that row is refused.
 */
const ACTIONS: readonly unknown[] = ALLOWED.share ?? [];
const MAX_WINDOWS = 7;
/**
 * Runs from 00:00 to 23:59 with two digits for the hour, so "9:00" and "24:00" both fail.
 */
const TIME_OF_DAY = /^([01]\d|2[0-3]):([0-5]\d)$/;
/** A date without an offset would mean another instant on each device. */
const INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(:\d{2}([.,]\d+)?)?(Z|[+-]\d{2}:?\d{2})$/i;

/**
 * Refusing unknown fields keeps a misspelt restriction from being ignored, which would grant more
 * than was meant.
 */
export function refuseUnknownKeys(value: object, known: readonly string[], name: string): void {
  const unknown = Object.keys(value).find((key) => !known.includes(key));
  if (unknown !== undefined) throw new Error(`unknown ${name} field: ${unknown}`);
}

function boundedText(value: unknown, max: number, name: string): string {
  if (typeof value === "string" && value.length >= 1 && value.length <= max) return value;
  throw new Error(`${name} must be bounded`);
}

/**
 * Gives 0 to 1439, so times compare as numbers: "09:30" becomes 9 * 60 + 30 = 570.
 */
function minuteOfDay(value: unknown, name: string): number {
  const time = TIME_OF_DAY.exec(boundedText(value, 5, name));
  if (time === null) throw new Error(`${name} must be HH:MM`);
  return Number(time[1]) * 60 + Number(time[2]);
}

function validateWindow(window: unknown): void {
  if (!isRecord(window)) throw new Error("access window must be an object");
  refuseUnknownKeys(window, ["days", "start", "end"], "access window");
  const { days, start, end } = window;
  // Sunday is 0 and Saturday 6, as `getUTCDay` counts in `covers`. `Number.isInteger` turns down
  // numeric strings such as "2".
  const isDay = (day: unknown) => Number.isInteger(day) && Number(day) >= 0 && Number(day) <= 6;
  if (!Array.isArray(days) || days.length === 0 || !days.every(isDay)) {
    throw new Error("access window days are invalid");
  }
  if (new Set(days).size !== days.length) throw new Error("access window days must be unique");
  const from = minuteOfDay(start, "access window start");
  // Equal times are refused as well. A window from 22:00 to 06:00 fails because 1320 is not below
  // 360; `covers` relies on this order, as it tests a single day.
  if (from >= minuteOfDay(end, "access window end")) {
    throw new Error("access window must not cross midnight");
  }
}

/** Gives back the same object, or fails with what is wrong first. */
export function validateAclPolicy(policy: unknown): AclPolicy {
  if (!isRecord(policy)) throw new Error("policy must be an object");
  refuseUnknownKeys(policy, ["memberId", "role", "expiresAt", "accessWindows"], "policy");
  const { memberId, role, expiresAt, accessWindows } = policy;
  boundedText(memberId, 128, "memberId");
  if (!ACTIONS.includes(role)) throw new Error("unsupported role");
  // Null and a missing field both mean access without an end, whereas `accessWindows` may be
  // missing but not null.
  if (expiresAt !== undefined && expiresAt !== null) {
    const text = boundedText(expiresAt, 64, "expiresAt");
    // The pattern demands an offset and the parse catches values that only look right:
    // "2026-13-01T00:00Z" fits the pattern but has no thirteenth month.
    if (!INSTANT.test(text) || Number.isNaN(Date.parse(text))) {
      throw new Error("expiresAt must be an ISO timestamp");
    }
  }
  if (accessWindows !== undefined) {
    if (!Array.isArray(accessWindows) || accessWindows.length > MAX_WINDOWS) {
      throw new Error("accessWindows must contain at most 7 windows");
    }
    accessWindows.forEach(validateWindow);
  }
  return policy as unknown as AclPolicy;
}

type Instant = Date | number | string;

/**
 * The instant of expiry itself already counts as ended.
 */
const hasEnded = (policy: AclPolicy, at: number) =>
  typeof policy.expiresAt === "string" && at >= Date.parse(policy.expiresAt);

/**
 * The start is included and the end is not, with seconds dropped. For 09:00 to 17:00, 16:59:59
 * gives minute 1019 and is covered, while 17:00 gives 1020 and is not.
 */
function covers(window: AccessWindow, at: Date): boolean {
  const minute = at.getUTCHours() * 60 + at.getUTCMinutes();
  return (
    window.days.includes(at.getUTCDay()) &&
    minute >= minuteOfDay(window.start, "start") &&
    minute < minuteOfDay(window.end, "end")
  );
}

/**
 * A malformed policy throws, while a request that is turned down comes back as a verdict. The
 * first failing check gives the reason, so an expired member hears `expired` whatever the role or
 * the hour.
 */
export function evaluateAclPolicy(
  policy: AclPolicy,
  { action, at = Date.now() }: { action: AclAction; at?: Instant },
): AclVerdict {
  const { role, accessWindows = [] } = validateAclPolicy(policy);
  const refuse = (reason: AclVerdict["reason"]): AclVerdict => ({ allowed: false, reason });
  if (!ACTIONS.includes(action)) return refuse("unsupported_action");
  const instant = new Date(at);
  if (Number.isNaN(instant.getTime())) return refuse("invalid_time");
  if (hasEnded(policy, instant.getTime())) return refuse("expired");
  if (!ALLOWED[role]?.includes(action)) return refuse("insufficient_role");
  // No windows, or an empty list, means access at all hours; otherwise one matching window is
  // enough.
  if (accessWindows.length > 0 && !accessWindows.some((window) => covers(window, instant))) {
    return refuse("outside_access_window");
  }
  return { allowed: true, reason: "allowed" };
}

/** Whether the member's access has ended, so that the vault's key must change. */
export function requiresKeyRewrap(policy: AclPolicy, at: Instant = Date.now()): boolean {
  // Looks at the expiry alone: being outside an access window doesn't call for a new key.
  return hasEnded(validateAclPolicy(policy), new Date(at).getTime());
}
