/**
 * What was typed or answered here and has not left this device yet. In an account with private encryption it also lies
 * under the account's key, and must outlast a change of that key.
 */
import { isRecord } from "#common/normalise.ts";
import { decryptBlob, open, seal } from "../crypto/cipher.ts";
import {
  getDeviceWrapKey,
  isDeviceKeyStoreAvailable,
  isKept,
  type SealedOnDevice,
  transact,
} from "../crypto/deviceKeyStore.ts";
import { type Bytes, fromUtf8, utf8 } from "../crypto/encoding.ts";

const isUnderAccountKey = (value: unknown): value is SealedOnDevice =>
  isRecord(value) && value.encrypted === true && isRecord(value.sealed);

/** Leaves alone what was written anew or has left the device meanwhile. */
const replace = (name: IDBValidKey, earlier: SealedOnDevice, next: SealedOnDevice) =>
  transact("readwrite", (store) => {
    const present = store.get(name);
    present.onsuccess = () => {
      if (String(present.result?.sealed?.iv) === String(earlier.sealed.iv)) store.put(next, name);
    };
    return present;
  });

async function release(name: IDBValidKey, accountKey: Bytes, deviceKey: CryptoKey): Promise<void> {
  const waiting: unknown = await transact("readonly", (store) => store.get(name));
  if (!isUnderAccountKey(waiting)) return;
  const value = await decryptBlob(accountKey, fromUtf8(await open(deviceKey, waiting.sealed)));
  const sealed = await seal(deviceKey, utf8(JSON.stringify(value)));
  await replace(name, waiting, { ...waiting, encrypted: false, sealed });
}

/** Call it while the account's present key is at hand. From then on this device's own key opens what waits. Never fails. */
export async function releaseWaiting(accountKey: Bytes | null): Promise<void> {
  if (!accountKey || !isDeviceKeyStoreAvailable()) return;
  try {
    const deviceKey = await getDeviceWrapKey();
    const names = await transact("readonly", (store) => store.getAllKeys());
    // What lies under a key from before this one stays as it is.
    for (const name of names) if (!isKept(name)) await release(name, accountKey, deviceKey).catch(() => {});
  } catch {
    // Without the device's store nothing waits there.
  }
}
