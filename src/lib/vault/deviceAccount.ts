/**
 * Whose secrets this browser holds. An expired session leaves them here for the next sign-in; when that is another
 * account's, they must go before anything is encrypted with them.
 */

import type { SessionUser } from "../api/types.ts";
import { clearChatTraces } from "../chat/accountTraces.ts";
import { clearEncryptionKey } from "../crypto/contentKey.ts";
import {
  clearKeptOnDevice,
  keepEarlierKey,
  loadDeviceWrappedKey,
  readDeviceAccount,
  writeDeviceAccount,
} from "../crypto/deviceKeyStore.ts";
import { clearLocalVault } from "./localVault.ts";
import { clearVendorKeys } from "./vendorKeys.ts";
import { releaseWaiting } from "./waitingOnDevice.ts";

export const accountOf = (user: SessionUser | null): string | undefined => user?.id ?? user?.email;

export function clearDeviceSecrets(): Promise<void> {
  const cleared = clearEncryptionKey();
  clearLocalVault();
  clearVendorKeys();
  return cleared;
}

/** Run it when the user is known, before a key of the account is put into place. */
export async function claimDeviceFor(user: SessionUser): Promise<void> {
  const account = accountOf(user);
  if (!account) return;
  // A key from before a new password, or a switch of Private mode, elsewhere is as wrong as another account's.
  const salt = user.encryption_salt || user.key_salt;
  const owner = salt ? `${account} ${salt}` : account;
  try {
    const earlier = await readDeviceAccount();
    if (earlier === owner) return;
    // Earlier versions named the salt in Private mode alone.
    if (earlier === account && !user.encryption_salt) return await writeDeviceAccount(owner);
    const [earlierAccount, earlierSalt] = earlier?.split(" ") ?? [];
    const isSameAccount = earlierAccount === account;
    if (isSameAccount) {
      const key = await loadDeviceWrappedKey();
      await releaseWaiting(key);
      // The present password's key comes back with the password.
      if (key && earlierSalt && earlierSalt !== user.key_salt)
        await keepEarlierKey(earlierSalt, key).catch(() => {});
    }
    if (earlier !== undefined) await clearDeviceSecrets();
    if (earlier !== undefined && !isSameAccount) {
      clearChatTraces(earlierAccount);
      await clearKeptOnDevice();
    }
    await writeDeviceAccount(owner);
  } catch {
    // A device store that fails keeps no key either.
  }
}
