/** Credentials of the daemon, in the operating system's credential store and nowhere else. */

import { refuseCommand } from "#node/commands.ts";
import type { Keystore } from "#node/keystore.ts";
import { createOsCredentialKeystore, explainKeystoreFailure } from "#node/keystore.ts";

export function createSystemKeystore(): Keystore {
  const store = createOsCredentialKeystore("driftwell-runtime");
  const guarded = async <T>(operation: Promise<T>): Promise<T> => {
    try {
      return await operation;
    } catch (failure) {
      const missing =
        "This computer has no secure credential store (OS keychain), so the credential cannot be kept. Install or unlock a keychain service such as GNOME Keyring or KWallet and try again.";
      throw refuseCommand("KEYCHAIN_UNAVAILABLE", explainKeystoreFailure(failure, missing));
    }
  };
  return {
    getSecret: (account) => guarded(store.getSecret(account)),
    setSecret: (account, value) => guarded(store.setSecret(account, value)),
    deleteSecret: (account) => guarded(store.deleteSecret(account)),
  };
}
