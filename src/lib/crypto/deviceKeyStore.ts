/**
 * Keeps the content key on this browser across reloads, wrapped by a key that no script can read, and remembers
 * whose key it is.
 */
import { createDeviceStore, isDeviceStoreAvailable } from "#ui/helpers/deviceStore.ts";
import { type EncryptedPayload, open as openSealed, seal } from "./cipher.ts";
import type { Bytes } from "./encoding.ts";

const DATABASE = "corvane-device";
const WRAP_KEY = "device-wrap-key";
const WRAPPED_KEY = "wrapped-enc-key";
const ACCOUNT = "account";

export { isDeviceStoreAvailable as isDeviceKeyStoreAvailable };
export const { transact, getWrapKey: getDeviceWrapKey } = createDeviceStore(DATABASE, WRAP_KEY);

/** What `sealOnDevice` makes. */
export interface SealedOnDevice {
  /** Under the account's own key as well. */
  encrypted: boolean;
  sealed: EncryptedPayload;
}

const KEPT = "kept:";
export const isKept = (key: IDBValidKey): boolean => String(key).startsWith(KEPT);
const keptKeys = (name = "") => IDBKeyRange.bound(KEPT + name, `${KEPT}${name}\uffff`);

/** What the app shows while the service can't be reached. It goes with the session. */
export const readKept = <T>(name: string) => read<T>(KEPT + name);
export const writeKept = (name: string, value: unknown) => write(KEPT + name, value);
export const removeKept = (name: string) => remove(KEPT + name);
/** Those whose names begin so, in the order of their names. */
export const readKeptGroup = <T>(name: string): Promise<T[]> =>
  transact("readonly", (store) => store.getAll(keptKeys(name)));
/** All together or none, and none if `mayReplace` says no to what the first name has now. */
export const writeKeptGroup = (
  group: readonly (readonly [name: string, value: unknown])[],
  mayReplace: (first: unknown) => boolean,
) =>
  transact("readwrite", (store) => {
    const first = store.get(KEPT + group[0]?.[0]);
    first.onsuccess = () => {
      if (mayReplace(first.result)) for (const [name, value] of group) store.put(value, KEPT + name);
    };
    return first;
  });
export const listKept = async (): Promise<string[]> =>
  (await transact("readonly", (store) => store.getAllKeys(keptKeys()))).map((key) =>
    String(key).slice(KEPT.length),
  );

const EARLIER_KEY = "earlier-key:";

/** Never fails. Keys of earlier passphrases outlast a session that only ran out, as the present one does. */
export async function clearKeptOnDevice({ sparesEarlierKeys = false } = {}): Promise<void> {
  if (!isDeviceStoreAvailable()) return;
  await transact("readwrite", (store) => {
    if (!sparesEarlierKeys) return store.delete(keptKeys());
    store.delete(IDBKeyRange.bound(KEPT, KEPT + EARLIER_KEY, false, true));
    return store.delete(IDBKeyRange.bound(`${KEPT}${EARLIER_KEY}\uffff`, `${KEPT}\uffff`));
  }).catch(() => {});
}

const read = <T>(key: string) =>
  transact<T | undefined>("readonly", (store) => store.get(key) as IDBRequest<T | undefined>);
const write = (key: string, value: unknown) => transact("readwrite", (store) => store.put(value, key));
const remove = (key: string) => transact("readwrite", (store) => store.delete(key));

export async function storeDeviceWrappedKey(key: Bytes): Promise<void> {
  if (!isDeviceStoreAvailable()) return;
  await write(WRAPPED_KEY, await seal(await getDeviceWrapKey(), key));
}

export async function loadDeviceWrappedKey(): Promise<Bytes | null> {
  if (!isDeviceStoreAvailable()) return null;
  const wrapped = await read<EncryptedPayload>(WRAPPED_KEY);
  const wrapKey = await read<CryptoKey>(WRAP_KEY);
  return wrapped && wrapKey ? openSealed(wrapKey, wrapped) : null;
}

export async function deleteDeviceWrappedKey(): Promise<void> {
  if (isDeviceStoreAvailable()) await remove(WRAPPED_KEY);
}

const nameOfEarlierKey = (salt: string) => EARLIER_KEY + salt;

/**
 * The key of a passphrase that the account gives up, perhaps on a device that never had it. This browser may be the
 * last one that opens what is still under it. It goes when its user signs out.
 */
export async function keepEarlierKey(salt: string, key: Bytes): Promise<void> {
  await writeKept(nameOfEarlierKey(salt), await seal(await getDeviceWrapKey(), key));
}

/** Nothing is left under it. */
export async function forgetEarlierKey(salt: string): Promise<void> {
  if (isDeviceStoreAvailable()) await removeKept(nameOfEarlierKey(salt)).catch(() => {});
}

export async function readEarlierKey(salt: string): Promise<Bytes | null> {
  if (!isDeviceStoreAvailable()) return null;
  const wrapped = await readKept<EncryptedPayload>(nameOfEarlierKey(salt));
  return wrapped ? openSealed(await getDeviceWrapKey(), wrapped) : null;
}

/** The account whose keys this browser holds. */
export async function readDeviceAccount(): Promise<string | undefined> {
  return isDeviceStoreAvailable() ? read<string>(ACCOUNT) : undefined;
}

export async function writeDeviceAccount(accountId: string): Promise<void> {
  if (isDeviceStoreAvailable()) await write(ACCOUNT, accountId);
}

/** Never fails. */
export async function forgetDeviceAccount(): Promise<void> {
  if (isDeviceStoreAvailable()) await remove(ACCOUNT).catch(() => {});
}
