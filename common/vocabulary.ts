/** The words that the bridge, the daemon and the account service must agree on. */

/** `drift` and `ensemble` are two names of the draft, critique and refine mode. */
export const CHAT_MODES = [
  "auto",
  "single",
  "council",
  "drift",
  "ensemble",
  "compare",
  "debate",
  "pipeline",
] as const;
export type ChatMode = (typeof CHAT_MODES)[number];

/** How closely a second look examines an answer. */
export const VERIFY_LEVELS = ["off", "basic", "full"] as const;
export type VerifyLevel = (typeof VERIFY_LEVELS)[number];

/** The one that hides least comes first. The account calls them `pseudonymizer_mode`. */
export const REDACTION_MODES = ["off", "balanced", "strict"] as const;
export type RedactionMode = (typeof REDACTION_MODES)[number];

/** What `dw import` and the window take as the name of an export's source. Others are told by their shape alone. */
export const IMPORT_VENDORS = [
  "chatgpt",
  "claude",
  "gemini",
  "deepseek",
  "grok",
  "perplexity",
  "markdown",
  "hermes",
  "open-webui",
  "librechat",
] as const;
export type ImportVendor = (typeof IMPORT_VENDORS)[number];

/** What the web app does with an artifact of the account. */
export const ARTIFACT_WEB_USES = ["applied", "switched-off", "on-request", "stored"] as const;

export const ARTIFACT_KINDS = [
  "prompt",
  "persona",
  "guideline",
  "policy",
  "playbook",
  "strategy",
  "routine",
  "behavior",
  "pack",
] as const;

export const SPACE_TYPES = ["team", "organization", "interest"] as const;
export const SPACE_VISIBILITIES = ["private", "invite", "listed"] as const;
export const SPACE_MANAGER_ROLES = ["parent", "lead", "admin"] as const;
export const SPACE_ROLES = [...SPACE_MANAGER_ROLES, "member", "guest"] as const;
export const ROOM_MODES = ["chat", "brainstorm", "research", "planning", "reflection"] as const;
export const ROOM_ENTRY_KINDS = [
  "message",
  "text",
  "voice",
  "paste",
  "attach-convo",
  "attach-memory",
  "decision",
  "action",
] as const;
export const WHITEBOARD_STATUSES = ["active", "paused", "archived"] as const;

export const TEAM_TYPES = ["team", "org", "family"] as const;
export const TEAM_ROLES = ["admin", "member", "viewer"] as const;
export const SSO_PROVIDERS = ["okta", "azure-ad", "google-workspace", "auth0", "generic"] as const;

/** What an action may do besides giving its answer, and whether its user must agree to that first. */
const NEEDS_CONFIRMATION = {
  none: false,
  network: false,
  file_read: false,
  file_write: true,
  database_read: false,
  database_write: true,
  ui: false,
  process: true,
  secret_access: false,
  external_api: false,
} as const;
export type SideEffect = keyof typeof NEEDS_CONFIRMATION;
export const VALID_SIDE_EFFECTS = Object.keys(NEEDS_CONFIRMATION) as SideEffect[];
export const SIDE_EFFECTS_REQUIRING_CONFIRMATION = VALID_SIDE_EFFECTS.filter(
  (effect) => NEEDS_CONFIRMATION[effect],
);

/** Stands as the vendor where the service itself says that no model is connected. */
export const NO_VENDOR = "corvane";
