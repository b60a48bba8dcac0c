/**
 * Encrypts what waits on this device, such as unsent text: under the device's key, and in an account with private
 * encryption under the account's own key as well.
 */
import { open, seal } from "../crypto/cipher.ts";
import { restoreEncryptionKey } from "../crypto/contentKey.ts";
import { getDeviceWrapKey, type SealedOnDevice } from "../crypto/deviceKeyStore.ts";
import { fromUtf8, utf8 } from "../crypto/encoding.ts";
import { decryptIfNeeded, encryptIfNeeded } from "./useEncryption.ts";

/** Fails in an account with private encryption whose key is not there. */
export async function sealOnDevice(value: unknown): Promise<SealedOnDevice> {
  // As JSON also a text, or "42" would come back as a number.
  const { body, encrypted } = await encryptIfNeeded(JSON.stringify(value));
  return { encrypted, sealed: await seal(await getDeviceWrapKey(), utf8(body)) };
}

/** For an answered turn, which must not be lost: without the account's key it lies under the device's alone. */
export async function sealAlsoLocked(value: unknown): Promise<SealedOnDevice> {
  if (await restoreEncryptionKey()) return sealOnDevice(value);
  return { encrypted: false, sealed: await seal(await getDeviceWrapKey(), utf8(JSON.stringify(value))) };
}

export async function openOnDevice({ sealed, encrypted }: SealedOnDevice): Promise<unknown> {
  const body = fromUtf8(await open(await getDeviceWrapKey(), sealed));
  return decryptIfNeeded({ body, encrypted });
}
