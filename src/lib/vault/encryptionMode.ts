/**
 * Keeps every tab on the account's present content key while Private mode is switched on or off. Writes name the
 * salt that their tab knows; the service refuses those of a tab that is behind, which then catches up and repeats.
 */
import { failureCode } from "../api/errors.ts";
import { persist } from "../api/persist.ts";
import type { SessionUser } from "../api/types.ts";
import {
  getEncryptionKey,
  restoreEncryptionKey,
  setEncryptionKey,
  whenDeviceKeyWritten,
} from "../crypto/contentKey.ts";
import { keepEarlierKey } from "../crypto/deviceKeyStore.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { openChannel } from "../openChannel.ts";
import { askForSession, fetchSessionUser } from "../session.ts";
import { authStore } from "../stores/auth.ts";
import { claimDeviceFor, clearDeviceSecrets } from "./deviceAccount.ts";
import { releaseWaiting } from "./waitingOnDevice.ts";

const NAME = "corvane:encryption-mode";

/** Null in Shared mode. */
export const currentEncryptionSalt = (): string | null => authStore.getState().user?.encryption_salt ?? null;

/** Other tabs must not read the device's key while one tab is replacing it. */
const exclusively = <T>(work: () => Promise<T>): Promise<T> => navigator.locks?.request(NAME, work) ?? work();

/**
 * Takes on a switch that was made in another tab or on another device. So it does with a new password: whoever signs in with it
 * in one tab is signed in in all of them, and a hidden one may not have noticed that its session had ended.
 */
export const followEncryptionMode = (): Promise<void> =>
  exclusively(async () => {
    const user = await fetchSessionUser();
    const known = authStore.getState().user;
    if (!user || !known || user.id !== known.id) return;
    // An app that opened without the service doesn't know the password's salt.
    const hasNewPassword = !user.encryption_salt && known.key_salt && known.key_salt !== user.key_salt;
    if (hasNewPassword || (user.encryption_salt ?? null) !== currentEncryptionSalt()) {
      await releaseWaiting(getEncryptionKey());
      setEncryptionKey(null);
      await claimDeviceFor(user);
      await restoreEncryptionKey();
    }
    authStore.getState().setUser(user);
  });

const otherTabs = openChannel(NAME);
otherTabs?.addEventListener("message", () => void followEncryptionMode());

export async function withCurrentEncryption<T>(write: () => Promise<T>): Promise<T> {
  try {
    return await write();
  } catch (failure) {
    if (failureCode(failure) !== "encryption_mode_changed") throw failure;
    await followEncryptionMode();
    return write();
  }
}

/**
 * Sends the request that switches the mode, then moves this browser to the new key (none: forget the old one).
 * `salt` is that of Private mode's passphrase, or null for Shared mode.
 */
export const switchEncryptionMode = (salt: string | null, key: Bytes | null, send: () => Promise<unknown>) =>
  exclusively(async () => {
    await send().catch(async (failure: unknown) => {
      // The service may have switched although its answer got lost: whoever believes that nothing has happened writes
      // neither the passphrase down nor its recovery codes.
      const user = await persist(() => askForSession());
      if (!user || (user.encryption_salt ?? null) !== salt) throw failure;
    });
    const user: SessionUser = {
      ...authStore.getState().user,
      encryption_mode: salt ? "private" : "shared",
      encryption_salt: salt,
    };
    const [earlierSalt, earlierKey] = [currentEncryptionSalt(), getEncryptionKey()];
    if (earlierSalt && earlierKey) await keepEarlierKey(earlierSalt, earlierKey).catch(() => {});
    await releaseWaiting(earlierKey);
    await clearDeviceSecrets();
    await claimDeviceFor(user);
    setEncryptionKey(key);
    authStore.getState().setUser(user);
    await whenDeviceKeyWritten();
    otherTabs?.postMessage(null);
  });
