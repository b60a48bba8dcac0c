/** Checks on the records of a team vault: its creation, an invitation, a member's wrapped key. */
import { isRecord } from "#common/normalise.ts";
import { refuseUnknownKeys } from "./acl-policy.ts";
import type { HistoryMode } from "./types.ts";

export const TEAM_VAULT_HISTORY_MODES = ["from-now", "full"] as const;
export const TEAM_VAULT_ROLES = ["owner", "admin", "member", "viewer"] as const;
export const TEAM_VAULT_INVITE_MODES = ["handle", "link"] as const;

type InviteMode = (typeof TEAM_VAULT_INVITE_MODES)[number];
/**
 * An invitation can't make an owner. The list in `validateTeamVaultInvite` is written out apart
 * from this type, so a role added to `TEAM_VAULT_ROLES` widens the type but is refused until that
 * list has it too.
 */
type InviteRole = Exclude<(typeof TEAM_VAULT_ROLES)[number], "owner">;

/**
 * Hands back the input itself, not a copy; the validators build their results anew from its
 * fields.
 */
function fieldsOf(input: unknown, name: string, known: readonly string[]): Record<string, unknown> {
  if (!isRecord(input)) throw new Error(`${name} must be an object`);
  refuseUnknownKeys(input, known, name);
  return input;
}

/**
 * The length counts UTF-16 units, so many an emoji takes two of the 120 that a name may have.
 * Nothing is trimmed: a single space passes.
 */
function text(value: unknown, max: number, name: string): string {
  if (typeof value === "string" && value.length >= 1 && value.length <= max) return value;
  throw new Error(`${name} must be a bounded string`);
}

function oneOf<const T extends string>(value: unknown, known: readonly T[], message: string): T {
  if (known.includes(value as T)) return value as T;
  throw new Error(message);
}

const historyModeOf = (value: unknown): HistoryMode =>
  oneOf(value, TEAM_VAULT_HISTORY_MODES, "unsupported history mode");

export function validateTeamVaultCreate(input: unknown): { name: string; historyMode: HistoryMode } {
  // The default stands in for undefined alone. A `historyMode` of null gets past it and is refused
  // by `historyModeOf`.
  const { name, historyMode = "from-now" } = fieldsOf(input, "team vault", ["name", "historyMode"]);
  return { name: text(name, 120, "name"), historyMode: historyModeOf(historyMode) };
}

export function validateTeamVaultInvite(input: unknown): {
  mode: InviteMode;
  target: string;
  role: InviteRole;
} {
  const { mode = "handle", target, role = "member" } = fieldsOf(input, "invite", ["mode", "target", "role"]);
  return {
    mode: oneOf(mode, TEAM_VAULT_INVITE_MODES, "unsupported invite mode"),
    target: text(target, 128, "target"),
    role: oneOf(
      role,
      ["admin", "member", "viewer"],
      "invite role must be member, viewer, admin, or owner is not allowed",
    ),
  };
}

export function validateMemberKeyWrap(input: unknown): {
  memberId: string;
  fingerprint: string;
  wrappedKey: string;
  historyMode: HistoryMode;
} {
  const fields = fieldsOf(input, "member key wrap", ["memberId", "fingerprint", "wrappedKey", "historyMode"]);
  // Checked ahead of the texts, so its message wins when several fields are wrong. Without a
  // default, leaving it out throws.
  const historyMode = historyModeOf(fields.historyMode);
  return {
    memberId: text(fields.memberId, 128, "memberId"),
    fingerprint: text(fields.fingerprint, 256, "fingerprint"),
    wrappedKey: text(fields.wrappedKey, 4096, "wrappedKey"),
    historyMode,
  };
}
