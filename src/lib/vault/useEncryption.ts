/** Encrypts and decrypts stored bodies as the account's mode asks for it. */
import { decryptBlob, decryptLegacyBlob, encryptBlob } from "../crypto/cipher.ts";
import { getEncryptionKey } from "../crypto/contentKey.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { authStore, isHistoryEncrypted } from "../stores/auth.ts";

/**
 * The flag alone decides how decryptIfNeeded reads a body, so it has to be stored beside the body.
 */
export interface StoredBody {
  body: unknown;
  encrypted: boolean;
}

function requireKey(): Bytes {
  const key = getEncryptionKey();
  if (!key) throw new Error("Encryption key not loaded");
  return key;
}

/** Encrypts for an account in Private mode; every other account gets the value's text. */
export async function encryptIfNeeded(value: unknown): Promise<{ body: string; encrypted: boolean }> {
  // Without a loaded key this rejects, so a Private-mode text does not go out readable.
  if (isHistoryEncrypted()) return { body: await encryptBlob(requireKey(), value), encrypted: true };
  return { body: typeof value === "string" ? value : JSON.stringify(value), encrypted: false };
}

export async function decryptIfNeeded({ body, encrypted }: StoredBody): Promise<unknown> {
  if (!encrypted) {
    // Text that is not JSON comes back as it is, but "42" comes back as the number 42.
    if (typeof body !== "string") return body;
    try {
      return JSON.parse(body);
    } catch {
      return body;
    }
  }
  const key = requireKey();
  // The older format is tried after any failure of the present one. When both fail, the caller
  // gets the second error.
  return decryptBlob(key, body as string).catch(() => decryptLegacyBlob(key, body as string));
}

export function useEncryption() {
  const mode = authStore((state) => state.user?.encryption_mode) ?? "unknown";

  // The key is read during render, and only a change of mode is subscribed to here.
  return {
    mode,
    isReady: mode === "shared" || (mode === "private" && getEncryptionKey() !== null),

    encryptIfNeeded,
    decryptIfNeeded,
  };
}
