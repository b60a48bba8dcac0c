/** Where an address below /app/settings leads when it names a group or section of an earlier layout. */
import {
  advancedAddress,
  type Labelled,
  SETTINGS_GROUP_SECTIONS,
  settingsAddress,
} from "../../../lib/navigation/homes.ts";
import { resolveLegacySettingsLink } from "../../../lib/navigation/legacySettings.ts";

/**
 * Looked up by the group in the path, as in `/app/settings/security`.
 */
export const CLASSIC_SECTIONS: ReadonlyMap<string, string> = new Map([
  ["about", settingsAddress("privacy", "data")],
  ["chat-defaults", settingsAddress("chat", "defaults")],
  ["security", settingsAddress("account", "security")],
  ["connected", settingsAddress("account", "sign-in")],
  ["language", settingsAddress("account")],
]);

/**
 * Looked up by `?tab=` when the path names no group. It takes in the names above, so those work in
 * both forms.
 */
export const CLASSIC_TABS: ReadonlyMap<string, string> = new Map([
  ...CLASSIC_SECTIONS,
  ["account", settingsAddress("account")],
  ["profile", settingsAddress("account")],
  ["appearance", settingsAddress("appearance")],
  ["notifications", settingsAddress("account", "notifications")],
  ["developer", advancedAddress("api-keys")],
  ["vendors", settingsAddress("plan", "providers")],
  ["privacy", settingsAddress("privacy", "privacy")],
  ["data", settingsAddress("privacy", "data")],
]);

/**
 * A Map, because the group comes from the address: in a plain object `constructor` would find an
 * inherited member.
 */
const GROUPS = new Map<string, readonly Labelled[]>(Object.entries(SETTINGS_GROUP_SECTIONS));

function carryQuery(address: string, current: URLSearchParams): string {
  const [path = "", ownQuery] = address.split("?");
  const query = new URLSearchParams(ownQuery);
  // The old section and tab have been translated, so they are left out, and parameters of the new
  // address win. A repeated name keeps its first value: `from=mail&from=web` becomes `from=mail`.
  for (const [name, value] of current)
    if (name !== "section" && name !== "tab" && !query.has(name)) query.set(name, value);
  const carried = String(query);
  return carried ? `${path}?${carried}` : path;
}

/** Null when the address is a current one. */
export function findRedirect(group: string, query: URLSearchParams): string | null {
  // A match here returns its address as it is, without the rest of the query: `security?x=1` loses
  // its `x`.
  const classic = group === "" ? CLASSIC_TABS.get(query.get("tab") ?? "") : CLASSIC_SECTIONS.get(group);
  if (classic) return classic;
  const sections = GROUPS.get(group);
  const section = query.get("section") ?? "";
  // An existing group is current with no section or with one of its own. Only `section` counts, so
  // `chat?tab=developer` stays.
  if (sections && (section === "" || sections.some(({ id }) => id === section))) return null;
  const legacy = resolveLegacySettingsLink(group, section);
  if (legacy) return carryQuery(legacy, query);
  // An unknown section in an existing group stays where it is; an unknown group goes to the
  // account.
  return sections ? null : settingsAddress("account");
}
