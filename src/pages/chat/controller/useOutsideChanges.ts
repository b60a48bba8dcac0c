/** What changes outside the chat while it is open: keys, run settings, the palette's choices, the budget. */
import { useEffect } from "react";
import { vendorLabel } from "#common/vendors.ts";
import { usePoll } from "#ui/index.ts";
import { ENCRYPTION_KEY_CHANGED, getEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { usePromptPrefsListener } from "../../../lib/preferences/promptPrefs.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { syncVendorKeysFromServer, VENDOR_KEYS_UNDECRYPTABLE } from "../../../lib/vault/vendorKeySync.ts";
import { getVendorKeys, VENDOR_KEYS_CHANGED } from "../../../lib/vault/vendorKeys.ts";
import { getBudgetState } from "../api.ts";
import { type ChatPage, changePrefs } from "../state/page.ts";
import { followSettings } from "./openingLoads.ts";
import { chooseMode, chooseModel, modeOfStrategy } from "./settingsCommands.ts";

/**
 * Carries events from the window, the preference listener and a timer into the page's state. Model
 * choices from the palette and from the preferences meet in one function, so "auto" means the same
 * for both. Key events refresh the vendor keys or report that they are locked. The budget mode is
 * polled once a minute, while settings are followed on focus and when the user turns to a text in
 * the message box.
 */
const BUDGET_POLL_MS = 60_000;
/** For who goes on with a text that stands there already. */
const FOLLOW_MS = 10_000;

/**
 * Two vendors give "keys" and "them", one gives "key" and "it", so that the sentence agrees
 * throughout.
 */
function undecryptableNotice(vendors: readonly string[]): string {
  const [key, it] = vendors.length > 1 ? ["keys", "them"] : ["key", "it"];
  return `Your saved API ${key} for ${vendors.map(vendorLabel).join(", ")} can't be unlocked on this device, usually because your password or passphrase changed. Enter ${it} again, or forget ${it}, in Settings, Models and connections.`;
}

function useBudgetState(page: ChatPage): void {
  usePoll(async () => {
    // A failed request becomes undefined and leaves the last known mode in place. An answer
    // without a mode does clear it to null.
    const state = await getBudgetState().catch(() => undefined);
    if (state) page.setState({ budgetMode: state.mode ?? null });
  }, BUDGET_POLL_MS);
}

/** Settings that were changed on another device hold for the next turn here. They are there before it is written. */
function useFollowedSettings(page: ChatPage): void {
  useWindowEvent("focus", () => followSettings(page));
  useEffect(() => {
    // Zero lets the first call through, as the time since then is far above the limit.
    let followedAt = 0;
    const follow = (isBegun = false) => {
      // A text that has just begun is followed at once. Otherwise a call 4 seconds after the last
      // one is dropped, and one after 10 seconds goes through.
      if (!isBegun && Date.now() - followedAt < FOLLOW_MS) return;
      followedAt = Date.now();
      followSettings(page);
    };
    // Whoever sends a text that has stood there for a while changes nothing before.
    const touch = () => {
      if (page.getState().input) follow();
    };
    const stop = page.subscribe(({ input }, earlier) => {
      // Going from empty to "H" passes true and skips the wait; going on to "He" passes false and
      // has to keep to it. Clearing the box follows nothing.
      if (input && input !== earlier.input) follow(!earlier.input);
    });
    // The capture phase runs this before the handlers of the page's elements, even those that stop
    // the event. Removal below has to pass the same flag, or the listeners would stay.
    for (const event of ["pointerdown", "keydown"]) window.addEventListener(event, touch, true);
    return () => {
      stop();
      for (const event of ["pointerdown", "keydown"]) window.removeEventListener(event, touch, true);
    };
  }, [page]);
}

export function useOutsideChanges(page: ChatPage): void {
  const pickModel = (model: string) => chooseModel(page, model === "auto" ? null : model);
  const readKeys = () => page.setState({ vendorKeys: getVendorKeys() });
  useWindowEvent(VENDOR_KEYS_CHANGED, readKeys);
  // The browser sends this event to the other tabs, not to the one that wrote. Its key is null
  // when the whole storage was cleared, so that counts as a change of the keys as well.
  useWindowEvent<StorageEvent>("storage", ({ key }) => {
    if (key === null || key === "dw_endpoints") readKeys();
  });
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => {
    const { hasSavedKeys } = page.getState();
    // Locked needs both: keys that were saved, and no encryption key at hand to read them. Without
    // saved keys there is nothing to unlock or to fetch.
    page.setState({ areKeysLocked: hasSavedKeys && !getEncryptionKey() });
    if (hasSavedKeys) void syncVendorKeysFromServer();
  });
  useWindowEvent<CustomEvent<{ vendors: string[] }>>(VENDOR_KEYS_UNDECRYPTABLE, ({ detail }) =>
    page.getState().conversation.setState({ notice: undecryptableNotice(detail.vendors) }),
  );

  usePromptPrefsListener((changed) => {
    changePrefs(page, changed);
    // The latest pick holds, wherever it was made.
    if (typeof changed.modelPin === "string") pickModel(changed.modelPin);
  });

  useWindowEvent<CustomEvent<{ model: string }>>("dw:set-model", ({ detail }) => pickModel(detail.model));
  useWindowEvent<CustomEvent<{ strategy: string }>>("dw:set-strategy", ({ detail }) => {
    // A strategy that matches no mode leaves the present one as it is.
    const mode = modeOfStrategy(detail.strategy);
    if (mode) chooseMode(page, mode);
  });
  useBudgetState(page);

  useFollowedSettings(page);
}
