/**
 * The operating system's credential store, the only place where this application keeps secrets. Where there is
 * none, every operation fails: nothing falls back to a file or to memory.
 */
import { CodedError } from "../shared/errors.ts";
import { createDefaultKeyring } from "./defaultKeyring.ts";
import type { Keystore } from "./types.ts";

export const KEYCHAIN_SERVICE = "corvane-desktop";

let client: Promise<typeof import("@napi-rs/keyring")> | undefined;

export function createOsCredentialKeystore(service = KEYCHAIN_SERVICE): Keystore {
  const entry = async (account: string) => {
    client ??= import("@napi-rs/keyring");
    const { AsyncEntry } = await client;
    // Without the pin, Linux quietly falls back to the kernel's keyring, which a restart empties.
    return new AsyncEntry(service, account, { linux: { store: "secret-service" } });
  };
  return {
    setSecret: async (account, value) => {
      const place = await entry(account);
      try {
        await place.setPassword(value);
      } catch (failure) {
        if (process.platform !== "linux" || !(await createDefaultKeyring())) throw failure;
        await place.setPassword(value);
      }
    },
    getSecret: async (account) => (await entry(account)).getPassword(),
    deleteSecret: async (account) => {
      await (await entry(account)).deleteCredential();
    },
  };
}

export function createDefaultKeystore(store: Keystore = createOsCredentialKeystore()): Keystore {
  const guarded = async <T>(operation: Promise<T>): Promise<T> => {
    try {
      return await operation;
    } catch {
      throw new CodedError(
        "KEYCHAIN_UNAVAILABLE",
        "This computer has no secure credential store (OS keychain), so an identity cannot be created or used here. Install or unlock a keychain service such as GNOME Keyring or KWallet and restart Corvane.",
      );
    }
  };
  return {
    setSecret: (account, value) => guarded(store.setSecret(account, value)),
    getSecret: (account) => guarded(store.getSecret(account)),
    deleteSecret: (account) => guarded(store.deleteSecret(account)),
  };
}

/** For the self-check mode: everything is gone when the process ends. */
export function createInMemoryKeystore(): Keystore {
  const entries = new Map<string, string>();
  return {
    setSecret: async (account, value) => void entries.set(account, value),
    getSecret: async (account) => entries.get(account) ?? null,
    deleteSecret: async (account) => void entries.delete(account),
  };
}
