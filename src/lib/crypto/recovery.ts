/** Recovery material under a passphrase, and the digest under which recovery codes are kept. */
import { seal } from "./cipher.ts";
import { type Bytes, bytesToHex, randomBytes, utf8 } from "./encoding.ts";

/**
 * `RecoveryBackup` does not record this number, so another value would leave existing backups
 * unreadable.
 */
const PBKDF2_ITERATIONS = 200_000;

export async function derivePassphraseKey(
  passphrase: string,
  salt: Bytes,
  usage: "encrypt" | "decrypt",
): Promise<CryptoKey> {
  // The passphrase is imported only as raw material for derivation. The AES key made from it
  // cannot be exported and serves the one usage asked for.
  const material = await crypto.subtle.importKey("raw", utf8(passphrase), "PBKDF2", false, ["deriveKey"]);
  const algorithm = { name: "PBKDF2", hash: "SHA-256", salt, iterations: PBKDF2_ITERATIONS };
  return crypto.subtle.deriveKey(algorithm, material, { name: "AES-GCM", length: 256 }, false, [usage]);
}

/** As many bits as a master key has, from a text that is random already. */
export async function derivePassphraseBits(passphrase: string, salt: Bytes): Promise<Bytes> {
  // For the same passphrase and salt these are the same 256 bits that `derivePassphraseKey` puts
  // into its key, only readable here.
  const material = await crypto.subtle.importKey("raw", utf8(passphrase), "PBKDF2", false, ["deriveBits"]);
  const algorithm = { name: "PBKDF2", hash: "SHA-256", salt, iterations: PBKDF2_ITERATIONS };
  return new Uint8Array(await crypto.subtle.deriveBits(algorithm, material, 256));
}

export interface RecoveryBackup {
  iv: string;
  ciphertext: string;
  pbkdf2Salt: string;
  version: 2;
}

export async function encryptRecoveryBackup(
  codes: unknown,
  salt: unknown,
  passphrase: string,
): Promise<RecoveryBackup> {
  // Fresh for each backup, so one passphrase gives a different key every time. It is returned in
  // the clear because opening needs it.
  const pbkdf2Salt = randomBytes(16);
  const key = await derivePassphraseKey(passphrase, pbkdf2Salt, "encrypt");
  // The `salt` argument is only content to be encrypted with the codes and plays no part in
  // deriving this key.
  const { iv, ciphertext } = await seal(key, utf8(JSON.stringify({ codes, salt, version: 2 })));
  return {
    iv: bytesToHex(iv),
    ciphertext: bytesToHex(ciphertext),
    pbkdf2Salt: bytesToHex(pbkdf2Salt),
    version: 2,
  };
}

export async function sha256(text: string): Promise<string> {
  return bytesToHex(new Uint8Array(await crypto.subtle.digest("SHA-256", utf8(text))));
}
