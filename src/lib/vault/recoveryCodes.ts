/**
 * The codes that open Private mode without its passphrase. Each one gives a key, under which the service keeps the
 * content key, and a proof that makes the service hand it out. Neither the code nor its key ever leaves the browser.
 */
import type { encryptionApi } from "#common/api/settings/encryption.ts";
import { clientFor } from "../api/clientFor.ts";
import { deriveSubkeys } from "../crypto/accountKeys.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import { type Bytes, bytesToHex, fromBase64, hexToBytes, randomBytes } from "../crypto/encoding.ts";
import { derivePassphraseBits, sha256 } from "../crypto/recovery.ts";

const call = clientFor<typeof encryptionApi>();

/** 32 signs that nobody takes for one another: each stands for five bits. */
const ALPHABET = "abcdefghijkmnpqrstuvwxyz23456789";
const GROUPS = 4;
const GROUP_LENGTH = 5;

const makeGroup = () =>
  Array.from(randomBytes(GROUP_LENGTH), (byte) => ALPHABET[byte % ALPHABET.length]).join("");

export const generateRecoveryCodes = (count = 8): string[] =>
  Array.from({ length: count }, () => Array.from({ length: GROUPS }, makeGroup).join("-"));

async function keysOf(code: string, salt: Bytes) {
  const letters = code.toLowerCase().replace(/[^a-z0-9]/g, "");
  const { encKey, authKey } = await deriveSubkeys(await derivePassphraseBits(letters, salt), salt);
  return { encKey, proof: bytesToHex(authKey) };
}

/** What the service keeps of the codes, in their order. */
export async function wrapForRecovery(codes: readonly string[], contentKey: Bytes, salt: Bytes) {
  const wrapped = await Promise.all(
    codes.map(async (code) => {
      const { encKey, proof } = await keysOf(code, salt);
      return [await sha256(proof), await encryptBlob(encKey, bytesToHex(contentKey))] as const;
    }),
  );
  return {
    recovery_code_hashes: wrapped.map(([hash]) => hash),
    recovery_keys: wrapped.map(([, key]) => key),
  };
}

/** The content key that belongs to this salt. The code is spent. */
export async function recoverContentKey(code: string, encryption_salt: string): Promise<Bytes> {
  const { encKey, proof } = await keysOf(code, fromBase64(encryption_salt));
  const { recovery_key } = await call("POST /v1/user/encryption/recover", {
    body: { encryption_salt, proof },
  });
  return hexToBytes((await decryptBlob(encKey, recovery_key)) as string);
}
