/** Proves a typed secret before its key encrypts anything: what a mistyped one encrypts, the right one never opens. */
import type { encryptionApi } from "#common/api/settings/encryption.ts";
import { clientFor } from "../api/clientFor.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import type { Bytes } from "../crypto/encoding.ts";

const call = clientFor<typeof encryptionApi>();

const CHECKED_TEXT = "corvane/v1/key-check";

export const createKeyCheck = (contentKey: Bytes): Promise<string> => encryptBlob(contentKey, CHECKED_TEXT);

export async function isPrivateModeKey(contentKey: Bytes): Promise<boolean> {
  const body = { offer: await createKeyCheck(contentKey) };
  const { key_check } = await call("POST /v1/user/encryption/key-check", { body });
  return (await decryptBlob(contentKey, key_check).catch(() => null)) === CHECKED_TEXT;
}

export const isAccountPassword = async (authKeyHex: string): Promise<boolean> =>
  (await call("POST /v1/user/encryption/verify-password", { body: { authKeyHex } })).valid;
