/**
 * The keys of an account. The typed secret gives a master key, and that gives three keys for three purposes. Only
 * the proof (`authKey`) ever reaches the service.
 */
import { argon2id } from "./argon2.ts";
import { type Bytes, bytesToHex, randomBytes, utf8 } from "./encoding.ts";

/** Part of every account's keys: another text here would make all stored data unreadable. */
const SUBKEY_LABELS = {
  encKey: "corvane/v1/content",
  authKey: "corvane/v1/sign-in",
  recoveryKey: "corvane/v1/recovery",
} as const;

const ACCOUNT_SALT_BYTES = 16;

export interface AccountKeys {
  encKey: Bytes;
  authKey: Bytes;
  recoveryKey: Bytes;
}

/** Without a salt a fresh one is made; the caller keeps or sends the one in the answer. */
export async function deriveMasterKey(
  password: string,
  salt?: ArrayLike<number>,
): Promise<{ masterKey: Bytes; salt: Bytes }> {
  const used = salt ? Uint8Array.from(salt) : randomBytes(ACCOUNT_SALT_BYTES);
  return { masterKey: await argon2id(utf8(password), used), salt: used };
}

export async function deriveSubkeys(masterKey: Bytes, salt: Bytes): Promise<AccountKeys> {
  const material = await crypto.subtle.importKey("raw", masterKey, "HKDF", false, ["deriveBits"]);
  const derive = async (label: string) => {
    const algorithm = { name: "HKDF", hash: "SHA-256", salt, info: utf8(label) };
    return new Uint8Array(await crypto.subtle.deriveBits(algorithm, material, 256));
  };
  const [encKey, authKey, recoveryKey] = await Promise.all([
    derive(SUBKEY_LABELS.encKey),
    derive(SUBKEY_LABELS.authKey),
    derive(SUBKEY_LABELS.recoveryKey),
  ]);
  return { encKey, authKey, recoveryKey };
}

export interface SignInKeys {
  encKey: Bytes;
  authKeyHex: string;
  salt: Bytes;
}

/** What a page needs to sign an account in or up: its content key and the proof to send. */
export async function deriveSignInKeys(password: string, accountSalt?: Bytes): Promise<SignInKeys> {
  const { masterKey, salt } = await deriveMasterKey(password, accountSalt);
  const { encKey, authKey } = await deriveSubkeys(masterKey, salt);
  return { encKey, authKeyHex: bytesToHex(authKey), salt };
}
