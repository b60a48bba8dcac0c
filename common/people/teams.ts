/** A team's roles as the web app names them, and the settings that a team can lock for its members. */
import type { KeyVendorId } from "../vendors.ts";

export type TeamRole = "owner" | "team_admin" | "admin" | "project_admin" | "member" | "viewer" | "external";

export const isManagingRole = (role: string): boolean => ["owner", "team_admin", "admin"].includes(role);

/** Who may read the things of a team or a space, but not write. The window calls a team's externals guests. */
export const isReadingRole = (role: string): boolean => ["viewer", "external", "guest"].includes(role);

export const TEAM_OVERRIDE_ROLES = ["admin", "member", "external"] as const;
export type OverrideRole = (typeof TEAM_OVERRIDE_ROLES)[number];
/** For each role, the locked fields that it may still override. */
export type RoleOverrideMatrix = Partial<Record<OverrideRole, string[]>>;

export const REASONING_LOCKS = ["auto", "off", "low", "medium", "high"] as const;
export const MAX_LOCKED_TOKENS = 128_000;

/** A field is locked while its key is present. */
export interface TeamLockedFields {
  apply_policy?: true;
  save_history?: true;
  inject_context?: true;
  prompt_engineering?: true;
  apply_memory?: true;
  web_search?: true;
  reasoning?: (typeof REASONING_LOCKS)[number];
  max_tokens?: number;
}
export type LockableField = keyof TeamLockedFields;

/** An older service doesn't name the team. */
export const describeHistoryLock = (team = ""): string =>
  `Your team ${team && `${team} `}requires conversations to be saved, so none can be deleted while you are a member.`;

/** The vendors for which a team can share a key. */
export const TEAM_KEY_VENDORS = [
  "anthropic",
  "openai",
  "google",
  "deepseek",
  "openrouter",
  "mistral",
  "groq",
  "together",
  "xai",
] as const satisfies readonly KeyVendorId[];

export const isTeamKeyVendor = (vendor: string): boolean =>
  (TEAM_KEY_VENDORS as readonly string[]).includes(vendor);
