/** What the chat and the whiteboards leave in this browser about an account, and the next account must not start with. */

import { localStore, sessionStore } from "#ui/helpers/storage.ts";
import { ACTIVE_PRIVACY_KEY, COMPOSER_PRIVACY_KEY } from "../api/privacyMode.ts";

export const CONVERSATION_SETTINGS_PREFIX = "dw_cs_";
export const UNSENT_BLOCKS_PREFIX = "dw_unsent_blocks_";
/** The model that a new chat goes on with. */
export const CONTINUE_MODEL_KEY = "dw_continue_model";
/** The default model to which that one was preferred. */
export const PICKED_DESPITE_KEY = "dw_continue_despite";

/** Chosen for one's own new chats. The next account's would be saved nowhere, or go without its memory. */
const OWN_DEFAULTS = [
  [COMPOSER_PRIVACY_KEY, "incognito"],
  ["dw_context_strategy", "off"],
] as const;
export const LEFT_DEFAULTS_PREFIX = "dw_left_defaults_";
const placeOf = (account: string, key: string) => `${LEFT_DEFAULTS_PREFIX}${account}_${key}`;

/** Puts back what has waited for the account since it was left here. */
export function takeOwnDefaults(account = ""): void {
  for (const [key, value] of OWN_DEFAULTS) {
    if (localStore.get(placeOf(account, key)) === null) continue;
    localStore.set(key, value);
    localStore.remove(placeOf(account, key));
  }
}

/** For the account that is left. */
export function clearChatTraces(account = ""): void {
  for (const key of localStore.keys())
    if (key.startsWith(CONVERSATION_SETTINGS_PREFIX) || key.startsWith(UNSENT_BLOCKS_PREFIX))
      localStore.remove(key);
  // The next account would pay for further calls, or have its files kept, without having chosen either.
  for (const key of ["dw_prompt_prefs", "dw_chat_mode", "dw_verify_mode", "dw_keep_original_files"])
    localStore.remove(key);
  // Nor did it choose that a model rewords each question, unseen. "none" costs nobody anything, and stays.
  if (localStore.get("dw_rephrase_mode") === "full") localStore.remove("dw_rephrase_mode");
  // It would hold before the account's own choice, and the next account may have chosen more privacy.
  if (localStore.get(COMPOSER_PRIVACY_KEY) === "smart") localStore.remove(COMPOSER_PRIVACY_KEY);
  for (const [key, value] of OWN_DEFAULTS) {
    if (localStore.get(key) !== value) continue;
    localStore.set(placeOf(account, key), value);
    localStore.remove(key);
  }
  clearTabTraces();
}

/** Other tabs have their own. */
export function clearTabTraces(): void {
  for (const key of [CONTINUE_MODEL_KEY, PICKED_DESPITE_KEY, ACTIVE_PRIVACY_KEY, "dw_auth_next"])
    sessionStore.remove(key);
}
