/** The rules of a member's access to a container, as the form edits them and as the core takes them. */
import type { Payload, VaultMember } from "../../lib/bridge/index.ts";

export const CONTAINER_ROLES = [
  {
    value: "read",
    label: "Can search this container",
    note: "Retrieves from it, cannot change it.",
  },
  {
    value: "contribute",
    label: "Can add to this container",
    note: "Searches it and writes new conversations and facts.",
  },
  {
    value: "share",
    label: "Can invite others",
    note: "Adds and removes people and changes their access.",
  },
] as const;

export const DAY_NAMES = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
export const MOST_WINDOWS = 7;
const WINDOW_TIME = /^([01]\d|2[0-3]):([0-5]\d)$/;

export interface AccessWindow {
  days: number[];
  start: string;
  end: string;
}

export interface MemberPolicyForm {
  role: VaultMember["role"];
  /** A local date and time as its field holds it; empty for no end. */
  expiresAt: string;
  accessWindows: AccessWindow[];
}

export type MemberPolicy = Omit<Payload<"vault.setMemberPolicy">, "vaultId">;

/** The stored instant as a local date and time. */
function localDateTime(instant: string): string {
  const time = new Date(instant);
  if (Number.isNaN(time.getTime())) return "";
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

export function policyForm(policy: Partial<VaultMember>): MemberPolicyForm {
  return {
    role: policy.role ?? "read",
    expiresAt: policy.expiresAt ? localDateTime(policy.expiresAt) : "",
    accessWindows: (policy.accessWindows ?? []).map((one) => ({ ...one, days: [...one.days] })),
  };
}

/** The first problem as a sentence, or an empty text. */
export function validateMemberPolicy(form: MemberPolicyForm): string {
  if (!CONTAINER_ROLES.some(({ value }) => value === form.role)) return "Choose what this person can do.";
  if (form.expiresAt && Number.isNaN(Date.parse(form.expiresAt)))
    return "The end date is not a valid date and time.";
  if (form.accessWindows.length > MOST_WINDOWS) return "At most seven access windows fit.";
  for (const { days, start, end } of form.accessWindows) {
    if (days.length === 0) return "Each access window needs at least one day.";
    if (!WINDOW_TIME.test(start) || !WINDOW_TIME.test(end))
      return "Window times are hours and minutes, such as 09:00.";
    if (start >= end) return "A window must end later in the day than it starts.";
  }
  return "";
}

export function describeMemberPolicy({
  role,
  expiresAt,
  accessWindows = [],
}: Pick<VaultMember, "role" | "expiresAt" | "accessWindows">): string {
  const windows = accessWindows.map(
    ({ days, start, end }) =>
      `${days.map((day) => DAY_NAMES[day]).join(", ")} ${start} to ${end} (Coordinated Universal Time)`,
  );
  return [
    CONTAINER_ROLES.find(({ value }) => value === role)?.label ?? role,
    expiresAt && `access ends ${new Date(expiresAt).toLocaleString()}`,
    windows.length > 0 && `open ${windows.join("; ")}`,
  ]
    .filter(Boolean)
    .join(", ");
}

/** What is left out no longer holds: the saved policy replaces the whole one. */
export function toMemberPolicy(form: MemberPolicyForm, memberId: string): MemberPolicy {
  const problem = validateMemberPolicy(form);
  if (problem) throw new Error(problem);
  return {
    memberId,
    role: form.role,
    ...(form.expiresAt ? { expiresAt: new Date(form.expiresAt).toISOString() } : {}),
    ...(form.accessWindows.length > 0 ? { accessWindows: form.accessWindows } : {}),
  };
}
