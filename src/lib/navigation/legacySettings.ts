/** Where the groups and sections of the earlier settings layout live now. */
import { advancedAddress, libraryAddress, settingsAddress, usageAddress } from "./homes.ts";

type Homes = Readonly<Record<string, string>>;

/**
 * Each id becomes a key and is also handed to `address`, so this fits only sections that kept
 * their id. Renamed ones are written out in the table.
 */
const sameIn = (address: (id: string) => string, ids: readonly string[]): Homes =>
  Object.fromEntries(ids.map((id) => [id, address(id)]));
const inSettings = (group: string, ids: readonly string[]) => sameIn((id) => settingsAddress(group, id), ids);

/**
 * The outer key is the old group, the inner key the old section. Two sections may share a home, as
 * the memory group's reviews and imports do.
 */
export const LEGACY_SETTINGS_SECTIONS: Readonly<Record<string, Homes>> = {
  profile: inSettings("account", ["profile", "security", "sign-in"]),
  appearance: inSettings("appearance", ["appearance"]),
  chat: {
    ...inSettings("chat", ["defaults", "answer-model"]),
    ...sameIn(advancedAddress, ["cost-vs-quality", "prep-model"]),
  },
  memory: {
    overview: settingsAddress("chat", "overview"),
    library: libraryAddress("memory-library"),
    reviews: libraryAddress("memory-reviews"),
    imports: libraryAddress("memory-reviews"),
    settings: settingsAddress("chat", "memory-settings"),
    profiles: advancedAddress("memory-profiles"),
    ...sameIn(advancedAddress, ["scope", "context", "retrieval"]),
  },
  privacy: {
    ...inSettings("privacy", ["privacy", "data"]),
    ...sameIn(advancedAddress, ["tool-audit", "trace"]),
  },
  models: {
    ...inSettings("plan", ["providers", "preferences", "connected-apps"]),
    "api-keys": advancedAddress("api-keys"),
  },
  billing: sameIn(usageAddress, ["spend", "budgets", "savings", "usage", "activity", "reports"]),
  notifications: inSettings("account", ["notifications"]),
};

/**
 * Catches a section the table above doesn't know. A group without a row here, such as billing,
 * then resolves to null.
 */
export const LEGACY_SETTINGS_GROUP_DEFAULTS: Homes = {
  profile: settingsAddress("account", "profile"),
  memory: settingsAddress("chat", "overview"),
  models: settingsAddress("plan", "providers"),
  notifications: settingsAddress("account", "notifications"),
};

/**
 * Only own keys count: a group called "constructor" would otherwise find the function that every
 * plain object inherits.
 */
const lookUp = <T>(table: Readonly<Record<string, T>>, key: string): T | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

export function resolveLegacySettingsLink(group: string, section: string): string | null {
  const homes = lookUp(LEGACY_SETTINGS_SECTIONS, group);
  // The exact section comes first, then the group's default. For "memory" and "unknown" the inner
  // lookup gives undefined, so the answer is the chat group's overview.
  return (homes && lookUp(homes, section)) ?? lookUp(LEGACY_SETTINGS_GROUP_DEFAULTS, group) ?? null;
}
