/** Credentials of the daemon, in the operating system's credential store and nowhere else. */
import { AsyncEntry } from "@napi-rs/keyring";
import type { Keystore } from "../../../core/identity/types.ts";
import { refuse } from "../family.ts";

const SERVICE = "driftwell-runtime";

/** Without this, entries would end up in kernel memory where there is no credential store. */
const PERSISTENT = { linux: { store: "secret-service" } } as const;

const unavailable = () =>
  refuse(
    "KEYCHAIN_UNAVAILABLE",
    "This computer has no secure credential store (OS keychain), so the credential cannot be kept. Install or unlock a keychain service such as GNOME Keyring or KWallet and try again.",
  );

export function createSystemKeystore(): Keystore {
  const withEntry = async <T>(account: string, act: (entry: AsyncEntry) => Promise<T>): Promise<T> => {
    try {
      return await act(new AsyncEntry(SERVICE, account, PERSISTENT));
    } catch {
      throw unavailable();
    }
  };
  return {
    getSecret: (account) => withEntry(account, (entry) => entry.getPassword()),
    setSecret: (account, value) => withEntry(account, (entry) => entry.setPassword(value)),
    deleteSecret: (account) => withEntry(account, async (entry) => void (await entry.deletePassword())),
  };
}

/** For a run that must leave nothing behind. */
export function createMemoryKeystore(): Keystore {
  const entries = new Map<string, string>();
  return {
    getSecret: async (account) => entries.get(account) ?? null,
    setSecret: async (account, value) => void entries.set(account, value),
    deleteSecret: async (account) => void entries.delete(account),
  };
}
