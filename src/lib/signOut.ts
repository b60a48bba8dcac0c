/** A sign-out by hand: it leaves nothing of the account in this browser, in no tab and on no disk. */
import { localStore } from "#ui/helpers/storage.ts";
import { isOnline } from "./api/connection.ts";
import { FORGETTING_KEY, SIGNING_OUT_KEY } from "./api/endSession.ts";
import { LEFT_DEFAULTS_PREFIX } from "./chat/accountTraces.ts";
import { clearKeptOnDevice, forgetDeviceAccount } from "./crypto/deviceKeyStore.ts";
import { clearDrafts } from "./drafts/draftStore.ts";
import { isSaveUnderway, stopAnswers } from "./drafts/holdTab.ts";
import { listOutbox, openOutboxEntry, removeFromOutbox } from "./history/outbox.ts";
import { randomId } from "./randomId.ts";
import { pollUntil } from "./session.ts";
import { authStore, signOutOtherTabs } from "./stores/auth.ts";
import { notifyToast } from "./toastBus.ts";
import { accountOf, clearDeviceSecrets } from "./vault/deviceAccount.ts";

/** What is still to be done. */
const UNFINISHED_KEYS = [SIGNING_OUT_KEY, FORGETTING_KEY] as const;

/**
 * The look, the layout and plain choices from lists: they say nothing about anybody. Whatever else is stored goes, so
 * that a name, a text or a picture that is stored one day is not forgotten here.
 * `LEFT_DEFAULTS_PREFIX` alone names an account, by its id, for which two of its own defaults wait.
 */
const KEPT_KEYS = [
  ...UNFINISHED_KEYS,
  LEFT_DEFAULTS_PREFIX,
  "corvane:consent",
  "corvane_mixpanel_cap",
  "dw:sw-update:",
  "dw_install_dismissed",
  "corvane.theme",
  "corvane.customThemes",
  "corvane.matchSystem",
  "corvane.hcRepair",
  "theme_preset",
  "dw_theme",
  "dw_color_theme",
  "dw_high_contrast",
  "dw_reduce_motion",
  "dw_font_",
  "dw_density",
  "dw_radius",
  "dw_rightrail_",
  "corvane.sidebar_more",
  "corvane.run_settings_open",
  "corvane.composer_view",
  "corvane.chat.composerHeight",
  "corvane.simple_home",
  "corvane.work_view",
  "dw_chat_",
  "dw_composer_privacy",
  "dw_context_strategy",
  "dw_length_target",
  "dw_plan_execution_mode",
  "dw_pro_settings",
  "dw_rephrase_mode",
  "dw_tone",
  "dw_user_preferences",
  "dw_verification_prefs",
] as const;

function clearStorage(keptKeys: readonly string[]): void {
  for (const key of localStore.keys())
    if (!keptKeys.some((start) => key.startsWith(start))) localStore.remove(key);
}

/** Removes what lies on the device. Whoever opens the app next goes on with it, should this page be left before the end. */
export async function forgetAccount(): Promise<void> {
  clearStorage(KEPT_KEYS);
  await Promise.all([clearDrafts(), clearDeviceSecrets(), clearKeptOnDevice()]);
  // A turn may have been on its way to the disk. By the account's name, the next one to sign in knows what is not its own.
  await removeFromOutbox();
  await forgetDeviceAccount();
  localStore.remove(FORGETTING_KEY);
}

const SAVE_MS = 15_000;
/** Of these, so long an answer may go on. */
const ANSWER_MS = 10_000;

/**
 * The service refuses what arrives after the session's end, so a slow line gets a moment for the latest answer. Should the
 * page be left meanwhile, the next start ends the session. False where another tab, or a second press, has ended it by then:
 * the next one may be somebody else's.
 */
export async function finishSaving(): Promise<boolean> {
  if (!isSaveUnderway() || !isOnline()) return true;
  const account = accountOf(authStore.getState().user);
  const isStillHere = () => accountOf(authStore.getState().user) === account;
  localStore.set(FORGETTING_KEY, "1");
  localStore.set(SIGNING_OUT_KEY, randomId());
  notifyToast("Saving your latest changes. This takes 15 seconds at the most.", "info");
  const waiting = new AbortController();
  // Other tabs would stay signed in until then.
  window.addEventListener("pagehide", () => void signOutByHand(), { signal: waiting.signal });
  const isDone = async () => !isSaveUnderway() || !isStillHere();
  if (!(await pollUntil(isDone, ANSWER_MS))) {
    stopAnswers();
    await pollUntil(isDone, SAVE_MS - ANSWER_MS);
  }
  waiting.abort();
  return isStillHere();
}

/** Whether the session's end would take answers along that could not be saved, as while the service's disk is full. */
export async function losesAnswers(): Promise<boolean> {
  const entries = await listOutbox().catch(() => []);
  const opened = await Promise.all(entries.map((entry) => openOutboxEntry(entry).catch(() => undefined)));
  // One that can't be opened now may hold an answer.
  return opened.some((turns) => !turns || turns.messages.some(({ role }) => role === "assistant"));
}

/**
 * Settles when the session has ended, so that the caller can lead to another page. The device is cleared meanwhile. After
 * a deleted account not even the look stays.
 */
export async function signOutByHand({ keepsLook = true } = {}): Promise<void> {
  localStore.set(FORGETTING_KEY, "1");
  const account = accountOf(authStore.getState().user);
  await authStore.getState().logout();
  clearStorage(keepsLook ? KEPT_KEYS : UNFINISHED_KEYS);
  signOutOtherTabs(account);
  void forgetAccount();
}
