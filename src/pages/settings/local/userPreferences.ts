/** The values of the local preference panels, one key for each. Nothing else reads them. */
import { localStore, readStoredObject } from "#ui/index.ts";

const KEY = "dw_user_preferences";
const UPDATED = "dw:user-prefs-update";

export type LocalUserPreferences = Record<string, unknown>;

export const loadUserPreferences = (): LocalUserPreferences => readStoredObject(localStore, KEY);

/** Each key of the patch replaces the stored one whole. Answers all that is stored, or `{}` when storage refused. */
export function saveUserPreferences(patch: LocalUserPreferences): LocalUserPreferences {
  const merged = { ...loadUserPreferences(), ...patch };
  const text = JSON.stringify(merged);
  localStore.set(KEY, text);
  if (localStore.get(KEY) !== text) return {};
  window.dispatchEvent(new CustomEvent(UPDATED, { detail: merged }));
  return merged;
}
