/** A team's roles as the web app names them, and the settings that a team can lock for its members. */

export type TeamRole = "owner" | "team_admin" | "admin" | "project_admin" | "member" | "viewer" | "external";

export const isManagingRole = (role: string): boolean => ["owner", "team_admin", "admin"].includes(role);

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

export const TEAM_KEY_VENDORS = new Map([
  ["anthropic", "Anthropic (Claude)"],
  ["openai", "OpenAI"],
  ["google", "Google (Gemini)"],
  ["deepseek", "DeepSeek"],
  ["openrouter", "OpenRouter"],
  ["mistral", "Mistral"],
  ["groq", "Groq"],
  ["together", "Together AI"],
  ["xai", "xAI (Grok)"],
]);
