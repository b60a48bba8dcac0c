/** The tabbed homes that much of the app lives in, and the addresses of their sections and tabs. */

export interface Labelled<Id extends string = string> {
  readonly id: Id;
  readonly label: string;
}

/**
 * The group is part of the path and the section a query parameter: "chat" with "defaults" gives
 * /app/settings/chat?section=defaults, and "chat" alone, or with an empty section, gives
 * /app/settings/chat. Both are inserted unescaped, so they must be plain ids like those below.
 */
export const settingsAddress = (group: string, section?: string): string =>
  `/app/settings/${group}${section ? `?section=${section}` : ""}`;
/**
 * Here and in the two builders below, the tab is a query parameter, so the path stays the same
 * whichever tab is open.
 */
export const libraryAddress = (tab: string): string => `/app/library?tab=${tab}`;
export const usageAddress = (tab: string): string => `/app/usage?tab=${tab}`;
export const advancedAddress = (tab: string): string => `/app/advanced?tab=${tab}`;

/**
 * `as const` keeps the ids as literal types, from which SettingsGroupId is derived; `satisfies`
 * checks the shape without widening them to string.
 */
export const SETTINGS_GROUPS = [
  { id: "account", label: "Account" },
  { id: "appearance", label: "Appearance" },
  { id: "chat", label: "Chat" },
  { id: "privacy", label: "Privacy and data" },
  { id: "plan", label: "Models and connections" },
] as const satisfies readonly Labelled[];

/**
 * Follows the list above, so a group added there joins this union without a second edit.
 */
export type SettingsGroupId = (typeof SETTINGS_GROUPS)[number]["id"];

/**
 * The Record demands an entry for every group: a new one in SETTINGS_GROUPS does not compile until
 * it has its sections here, and a key that is no group is refused.
 */
export const SETTINGS_GROUP_SECTIONS = {
  account: [
    { id: "profile", label: "Profile" },
    { id: "security", label: "Security and devices" },
    { id: "sign-in", label: "Sign-in accounts" },
    { id: "notifications", label: "Notifications" },
  ],
  appearance: [{ id: "appearance", label: "Appearance" }],
  chat: [
    { id: "defaults", label: "Chat defaults" },
    { id: "answer-model", label: "Answer model" },
    { id: "overview", label: "What Corvane remembers" },
    { id: "memory-settings", label: "Memory settings" },
  ],
  privacy: [
    { id: "privacy", label: "Privacy" },
    { id: "data", label: "Your data" },
  ],
  plan: [
    { id: "providers", label: "Model vendors" },
    { id: "preferences", label: "Vendor preferences" },
    { id: "connected-apps", label: "Connected applications" },
  ],
} as const satisfies Record<SettingsGroupId, readonly Labelled[]>;

/**
 * One id repeats the name of the path: usageAddress("usage") gives /app/usage?tab=usage.
 */
export const USAGE_TABS = [
  { id: "spend", label: "Spend" },
  { id: "budgets", label: "Budgets" },
  { id: "savings", label: "Savings" },
  { id: "usage", label: "Usage statistics" },
  { id: "activity", label: "Activity" },
  { id: "reports", label: "Reports" },
] as const satisfies readonly Labelled[];

/**
 * Lowercase letters and hyphens need no escaping, which lets advancedAddress insert these ids as
 * they are.
 */
export const ADVANCED_TABS = [
  { id: "cost-vs-quality", label: "Cost versus quality" },
  { id: "prep-model", label: "Preparation model" },
  { id: "memory-profiles", label: "Memory profiles" },
  { id: "scope", label: "Context scope" },
  { id: "context", label: "Context and synchronization" },
  { id: "retrieval", label: "Retrieval" },
  { id: "tool-audit", label: "Tool audit" },
  { id: "trace", label: "Trace timeline" },
  { id: "api-keys", label: "API keys" },
] as const satisfies readonly Labelled[];

/** What the Library has besides memory. */
export const LIBRARY_TABS = [
  { id: "prompts", label: "Prompts" },
  { id: "playbooks", label: "Playbooks" },
  { id: "personas", label: "Personas" },
  { id: "saved", label: "Artifacts" },
] as const satisfies readonly Labelled[];

/**
 * The "memory-" prefix keeps these ids apart from those of LIBRARY_TABS, so the two lists share
 * none.
 */
export const LIBRARY_MEMORY_SECTIONS = [
  { id: "memory-library", label: "Memory library" },
  { id: "memory-reviews", label: "Reviews and imports" },
] as const satisfies readonly Labelled[];
