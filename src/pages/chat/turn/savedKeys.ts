/** Brings the vendor keys that the account has saved into memory before a turn needs them. */

import { vendorOfPin } from "../../../lib/chat/models.ts";
import { getEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { canUnlockVault } from "../../../lib/vault/useVault.ts";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import { type ChatPage, hasSharedKey, hasVendorKeys } from "../state/page.ts";
import type { Turn } from "./turn.ts";

/**
 * All three must hold. Where the vault can't be unlocked, the keys don't count as locked, and
 * loadSavedKeys lets the turn go on with a notice.
 */
export const areSavedKeysLocked = (page: ChatPage): boolean =>
  page.getState().hasSavedKeys && !getEncryptionKey() && canUnlockVault();

export async function unlockSavedKeys(page: ChatPage): Promise<boolean> {
  // A page without a host gives undefined here, which counts as a refusal.
  if (!(await page.host?.ensureUnlocked())) return false;
  await syncVendorKeysFromServer();
  return true;
}

/** False when the turn must not go on. */
export async function loadSavedKeys({ page, conversation, plan }: Turn): Promise<boolean> {
  // A model on this computer needs none.
  if (vendorOfPin(plan.turnModelOverride) === "ollama") return true;
  const state = page.getState();
  // The shared key is mentioned only to those who have one.
  const withSharedKey = (text: string) => (hasSharedKey(state) ? text : "");
  if (areSavedKeysLocked(page)) {
    if (await unlockSavedKeys(page)) return true;
    conversation.setState({
      notice: `Your encryption vault is locked — unlock it to send (it protects your saved API keys).${withSharedKey(" Or remove your saved keys to use the shared key.")}`,
    });
    // This is the one case that stops the turn; runTurn then puts the question back.
    return false;
  }
  // With nothing saved, or with keys in memory already, there is nothing to fetch.
  if (!state.hasSavedKeys || hasVendorKeys(state)) return true;
  if (getEncryptionKey()) await syncVendorKeysFromServer();
  else
    conversation.setState({
      notice: `Your saved API keys are locked on this device${withSharedKey(", so this reply uses a key that the service has")}. Sign in with your password, or enter your keys again in Settings, Models and connections.`,
    });
  // Also reached when the keys stay locked: the user is told, and the turn goes on without them.
  return true;
}
