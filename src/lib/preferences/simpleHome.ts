/** Whether the app opens on the chat. New accounts start so; everybody may change it. */
import { localStore } from "#ui/helpers/storage.ts";
import { authStore } from "../stores/auth.ts";
import { createdSince } from "./firstRun.ts";
import { useStoredChoice } from "./useStoredChoice.ts";

const HOME_KEY = "corvane.simple_home";
const CHANGED = "corvane:simple-home-changed";
const NEW_ACCOUNTS_SINCE = Date.parse("2026-09-28T00:00:00Z");

export function setSimpleHome(on: boolean): void {
  localStore.set(HOME_KEY, on ? "on" : "off");
  // The browser's own storage event reaches other tabs but not this one. It must come after the
  // write, since listeners read the stored value again.
  window.dispatchEvent(new Event(CHANGED));
}

export function useSimpleHome(): boolean {
  const user = authStore((state) => state.user);
  const choice = useStoredChoice(() => localStore.get(HOME_KEY) ?? "", { changed: CHANGED, key: HOME_KEY });
  // An explicit "off" wins over the account's age. The date decides when neither "on" nor "off" is
  // stored.
  return choice === "on" || (choice !== "off" && createdSince(user, NEW_ACCOUNTS_SINCE));
}
