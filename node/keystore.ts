/**
 * The operating system's credential store, the only place where this application keeps secrets. Where there is
 * none, every operation fails: nothing falls back to a file or to memory.
 */
import { homedir } from "node:os";
import type { AsyncEntry } from "@napi-rs/keyring";
import { asRecord } from "#common/normalise.ts";
import { hasDiskRoom } from "./diskRoom.ts";
import { CodedError, DISK_FULL_TEXT, isCodedError } from "./errors.ts";
import { createKeyedQueue } from "./queue.ts";
import { ensureDefaultKeyring, isDefaultKeyringLocked, unlockDefaultKeyring } from "./secretService.ts";

/** Text entries in the operating system's credential store, one for each account name. */
export interface Keystore {
  setSecret(account: string, value: string): Promise<void>;
  /** null when the account has no entry; every other failure rejects. */
  getSecret(account: string): Promise<string | null>;
  /** Removing an absent entry is no failure. */
  deleteSecret(account: string): Promise<void>;
}

export const KEYCHAIN_SERVICE = "corvane-desktop";

/**
 * On Linux each entry is a connection to the credential service, and only the garbage collector closes it. With a
 * new one for every read the process hangs at the thousandth, and the service itself now and then dies of the crowd.
 */
const connected = new Map<string, AsyncEntry>();

const KEYRING_LOCKED = "KEYRING_LOCKED";

export const keyringLocked = () =>
  new CodedError(KEYRING_LOCKED, "Your system's keyring is locked. Try again, and unlock it when asked.");

/** Its user may unlock it the next time. What it holds is not gone. */
export const isKeyringLocked = (failure: unknown): boolean =>
  [failure, Object(failure).cause].some((one) => isCodedError(one) && one.code === KEYRING_LOCKED);

/** What to tell the user: a store that is only locked needs its password, and one on a full disk room to write. */
export const explainKeystoreFailure = (
  failure: unknown,
  otherwise: string,
  hasRoom = hasDiskRoom(homedir()),
): string => {
  if (isCodedError(failure) && failure.code === KEYRING_LOCKED) return failure.message;
  return hasRoom ? otherwise : DISK_FULL_TEXT;
};

/** For this long after the user refused to unlock the keyring, a read fails without asking again. */
const QUIET_MS = 5 * 60_000;
let quietUntil = 0;

/** For a moment at which the user wants the keys, so that the next read may ask for the keyring's password. */
export function allowUnlockQuestion(): void {
  quietUntil = 0;
}

async function requireOpenKeyring(): Promise<void> {
  if (process.platform !== "linux" || !(await isDefaultKeyringLocked())) return;
  if (performance.now() >= quietUntil) {
    if (await unlockDefaultKeyring()) return;
    quietUntil = performance.now() + QUIET_MS;
  }
  throw keyringLocked();
}

/**
 * A call that meets a keyring which was locked a moment ago holds one of the process's few threads until the user has
 * answered. Side by side a handful of them would hold up every file as well.
 */
const calls = createKeyedQueue();
const inTurn = <T>(call: () => Promise<T>): Promise<T> => calls.run("keyring", call);

export function createOsCredentialKeystore(service = KEYCHAIN_SERVICE): Keystore {
  async function using<T>(
    account: string,
    operation: (entry: AsyncEntry) => Promise<T>,
    isRetry = false,
  ): Promise<T> {
    await requireOpenKeyring();
    const { AsyncEntry } = await import("@napi-rs/keyring");
    const key = JSON.stringify([service, account]);
    // Without the pin, Linux quietly falls back to the kernel's keyring, which a restart empties.
    const entry =
      connected.get(key) ?? new AsyncEntry(service, account, { linux: { store: "secret-service" } });
    connected.set(key, entry);
    try {
      return await operation(entry);
    } catch (failure) {
      // A service that was restarted has forgotten the connection.
      if (isRetry || asRecord(failure).code !== "PlatformFailure") throw failure;
      if (connected.get(key) === entry) connected.delete(key);
      return using(account, operation, true);
    }
  }

  return {
    async setSecret(account, value) {
      const store = () => using(account, (entry) => entry.setPassword(value));
      await inTurn(async () => {
        allowUnlockQuestion();
        try {
          await store();
        } catch (failure) {
          if (process.platform !== "linux" || !(await ensureDefaultKeyring())) throw failure;
          await store();
        }
      });
    },
    getSecret: (account) => inTurn(() => using(account, (entry) => entry.getPassword())),
    async deleteSecret(account) {
      await inTurn(() => {
        allowUnlockQuestion();
        return using(account, (entry) => entry.deleteCredential());
      });
    },
  };
}

export function createDefaultKeystore(store: Keystore = createOsCredentialKeystore()): Keystore {
  const guarded = async <T>(operation: Promise<T>): Promise<T> => {
    try {
      return await operation;
    } catch (failure) {
      const missing =
        "This computer has no secure credential store (OS keychain), so an identity cannot be created or used here. Install or unlock a keychain service such as GNOME Keyring or KWallet and restart Corvane.";
      throw new CodedError("KEYCHAIN_UNAVAILABLE", explainKeystoreFailure(failure, missing));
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
