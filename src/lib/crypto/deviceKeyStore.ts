/**
 * Keeps the content key on this browser across reloads, wrapped by a key that no script can read, and remembers
 * whose key it is.
 */
import { type EncryptedPayload, open as openSealed, seal } from "./cipher.ts";
import type { Bytes } from "./encoding.ts";

const DATABASE = "corvane-device";
const STORE = "kv";
const WRAP_KEY = "device-wrap-key";
const WRAPPED_KEY = "wrapped-enc-key";
const ACCOUNT = "account";

export const isDeviceKeyStoreAvailable = (): boolean =>
  typeof indexedDB !== "undefined" && typeof globalThis.crypto?.subtle?.encrypt === "function";

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** One transaction with one request; answers once the transaction is complete. */
export async function transact<T>(
  mode: IDBTransactionMode,
  act: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const database = await openDatabase();
  try {
    return await new Promise<T>((resolve, reject) => {
      const transaction = database.transaction(STORE, mode);
      const request = act(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onerror = () => reject(transaction.error);
      transaction.onabort = () => reject(transaction.error);
    });
  } finally {
    database.close();
  }
}

const KEPT = "kept:";
const keptKeys = () => IDBKeyRange.bound(KEPT, `${KEPT}\uffff`);

/** What the app shows while the service can't be reached. It goes with the session. */
export const readKept = <T>(name: string) => read<T>(KEPT + name);
export const writeKept = (name: string, value: unknown) => write(KEPT + name, value);
export const removeKept = (name: string) => remove(KEPT + name);
export const listKept = async (): Promise<string[]> =>
  (await transact("readonly", (store) => store.getAllKeys(keptKeys()))).map((key) =>
    String(key).slice(KEPT.length),
  );

/** Never fails. */
export async function clearKeptOnDevice(): Promise<void> {
  if (isDeviceKeyStoreAvailable())
    await transact("readwrite", (store) => store.delete(keptKeys())).catch(() => {});
}

const read = <T>(key: string) =>
  transact<T | undefined>("readonly", (store) => store.get(key) as IDBRequest<T | undefined>);
const write = (key: string, value: unknown) => transact("readwrite", (store) => store.put(value, key));
const remove = (key: string) => transact("readwrite", (store) => store.delete(key));

export async function getDeviceWrapKey(): Promise<CryptoKey> {
  const stored = await read<CryptoKey>(WRAP_KEY);
  if (stored) return stored;
  const made = await crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, [
    "encrypt",
    "decrypt",
  ]);
  await write(WRAP_KEY, made);
  return made;
}

export async function storeDeviceWrappedKey(key: Bytes): Promise<void> {
  if (!isDeviceKeyStoreAvailable()) return;
  await write(WRAPPED_KEY, await seal(await getDeviceWrapKey(), key));
}

export async function loadDeviceWrappedKey(): Promise<Bytes | null> {
  if (!isDeviceKeyStoreAvailable()) return null;
  const wrapped = await read<EncryptedPayload>(WRAPPED_KEY);
  const wrapKey = await read<CryptoKey>(WRAP_KEY);
  return wrapped && wrapKey ? openSealed(wrapKey, wrapped) : null;
}

export async function deleteDeviceWrappedKey(): Promise<void> {
  if (isDeviceKeyStoreAvailable()) await remove(WRAPPED_KEY);
}

/** The account whose keys this browser holds. */
export async function readDeviceAccount(): Promise<string | undefined> {
  return isDeviceKeyStoreAvailable() ? read<string>(ACCOUNT) : undefined;
}

export async function writeDeviceAccount(accountId: string): Promise<void> {
  if (isDeviceKeyStoreAvailable()) await write(ACCOUNT, accountId);
}

/** Never fails. */
export async function forgetDeviceAccount(): Promise<void> {
  if (isDeviceKeyStoreAvailable()) await remove(ACCOUNT).catch(() => {});
}
