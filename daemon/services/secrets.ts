/** Credentials of the daemon, in the operating system's credential store and nowhere else. */

import { CodedError } from "#node/errors.ts";
import type { Keystore } from "#node/keystore.ts";
import { createOsCredentialKeystore, explainKeystoreFailure } from "#node/keystore.ts";

/**
 * Every failure of the store leaves here as a `CodedError` with one code, so callers need not know
 * the errors of each system's keychain. The first error stays attached as `cause`.
 */
export function createSystemKeystore(store = createOsCredentialKeystore("driftwell-runtime")): Keystore {
  const guarded = async <T>(operation: Promise<T>): Promise<T> => {
    try {
      // The `await` has to stand inside the `try`: if the promise were returned as it is, its
      // rejection would pass by the `catch`.
      return await operation;
    } catch (failure) {
      const missing =
        "This computer has no secure credential store (OS keychain), so the credential cannot be kept. Install or unlock a keychain service such as GNOME Keyring or KWallet and try again.";
      throw new CodedError("KEYCHAIN_UNAVAILABLE", explainKeystoreFailure(failure, missing), {
        cause: failure,
      });
    }
  };
  return {
    getSecret: (account) => guarded(store.getSecret(account)),
    setSecret: (account, value) => guarded(store.setSecret(account, value)),
    deleteSecret: (account) => guarded(store.deleteSecret(account)),
  };
}
