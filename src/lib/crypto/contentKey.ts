/**
 * The one key that encrypts and decrypts the account's content in this tab. It comes from a sign-in, a vault or, after
 * a reload, from the copy that the device keeps.
 */
import { deleteDeviceWrappedKey, loadDeviceWrappedKey, storeDeviceWrappedKey } from "./deviceKeyStore.ts";
import type { Bytes } from "./encoding.ts";

export const ENCRYPTION_KEY_CHANGED = "corvane:encryption-key-changed";

let contentKey: Bytes | null = null;
let clears = 0;
/** Writes to the device run one after another: a set followed by a clear must leave nothing behind. */
let deviceWrites: Promise<void> = Promise.resolve();

function place(key: Bytes | null): void {
  contentKey = key;
  window.dispatchEvent(new Event(ENCRYPTION_KEY_CHANGED));
}

function queueDeviceWrite(write: () => Promise<void>): Promise<void> {
  deviceWrites = deviceWrites.then(write).catch(() => {});
  return deviceWrites;
}

export const getEncryptionKey = (): Bytes | null => contentKey;

export function setEncryptionKey(key: Bytes | null | undefined): void {
  place(key ?? null);
  if (key) void queueDeviceWrite(() => storeDeviceWrappedKey(key));
}

/** Settles once the device has the key as it was last set or cleared. */
export const whenDeviceKeyWritten = (): Promise<void> => deviceWrites;

/** Settles once the device's copy is gone; never fails. */
export function clearEncryptionKey(): Promise<void> {
  clears += 1;
  place(null);
  return queueDeviceWrite(deleteDeviceWrappedKey);
}

/** Brings the key back from the device; true when there is one afterwards. */
export async function restoreEncryptionKey(): Promise<boolean> {
  if (contentKey) return true;
  const clearsBefore = clears;
  try {
    const loaded = await loadDeviceWrappedKey();
    if (loaded && !contentKey && clears === clearsBefore) place(loaded);
    return contentKey !== null;
  } catch {
    return false;
  }
}
