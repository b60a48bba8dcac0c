/**
 * The content key on this browser under a typed secret: the way back to it when the device's own copy is missing.
 * Lives in local storage and never leaves it.
 */

import { localStore } from "#ui/helpers/storage.ts";
import { argon2id } from "../crypto/argon2.ts";
import { importAesKey, open, seal } from "../crypto/cipher.ts";
import {
  type Bytes,
  bytesToHex,
  fromBase64,
  fromUtf8,
  hexToBytes,
  randomBytes,
  toBase64,
  utf8,
} from "../crypto/encoding.ts";
import { derivePassphraseKey } from "../crypto/recovery.ts";

const VAULT_KEY = "dw_vault";
const EMAIL_KEY = "dw_vault_email";

export interface VaultContent {
  encKey: Bytes;
  /** The account salt that the key was made with. */
  salt: Bytes;
}

interface LocalVaultRecord {
  v?: number;
  iv: string;
  ciphertext: string;
  kdfSalt: string;
  /** In records of version 1. */
  pbkdfSalt: string;
}

const deriveVaultKey = async (secret: string, salt: Bytes, usage: "encrypt" | "decrypt") =>
  importAesKey(await argon2id(utf8(secret), salt), usage);

/** The record's text. */
export async function sealVault(secret: string, { encKey, salt }: VaultContent): Promise<string> {
  const kdfSalt = randomBytes(16);
  const plaintext = JSON.stringify({ encKey: bytesToHex(encKey), salt: toBase64(salt) });
  const { iv, ciphertext } = await seal(await deriveVaultKey(secret, kdfSalt, "encrypt"), utf8(plaintext));
  return JSON.stringify({
    v: 2,
    iv: bytesToHex(iv),
    ciphertext: bytesToHex(ciphertext),
    kdfSalt: bytesToHex(kdfSalt),
  });
}

export const placeVault = (record: string): void => localStorage.setItem(VAULT_KEY, record);

export async function saveLocalVault(secret: string, encKey: Bytes, salt: Bytes): Promise<void> {
  placeVault(await sealVault(secret, { encKey, salt }));
}

/** Fails when there is no vault, and as the browser's cryptography does when the secret is wrong. */
export async function unlockLocalVault(secret: string): Promise<VaultContent> {
  const stored = localStorage.getItem(VAULT_KEY);
  if (!stored) throw new Error("No vault found");
  const record = JSON.parse(stored) as LocalVaultRecord;
  const isFirstVersion = !record.v || record.v === 1;
  const key = isFirstVersion
    ? await derivePassphraseKey(secret, hexToBytes(record.pbkdfSalt), "decrypt")
    : await deriveVaultKey(secret, hexToBytes(record.kdfSalt), "decrypt");
  const plaintext = await open(key, { iv: hexToBytes(record.iv), ciphertext: hexToBytes(record.ciphertext) });
  const content = JSON.parse(fromUtf8(plaintext)) as { encKey: string; salt: string };
  const vault = { encKey: hexToBytes(content.encKey), salt: fromBase64(content.salt) };
  if (isFirstVersion) await saveLocalVault(secret, vault.encKey, vault.salt);
  return vault;
}

export const hasLocalVault = (): boolean => Boolean(localStore.get(VAULT_KEY));
export const getVaultEmail = (): string | null => localStore.get(EMAIL_KEY);
export const saveVaultEmail = (email: string): void => localStore.set(EMAIL_KEY, email);

/** Removes the vault and keeps the e-mail address that stood beside it. */
export const removeLocalVaultRecord = (): void => localStore.remove(VAULT_KEY);

export function clearLocalVault(): void {
  removeLocalVaultRecord();
  localStore.remove(EMAIL_KEY);
}
