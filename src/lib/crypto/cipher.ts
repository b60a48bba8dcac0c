/**
 * AES-256-GCM and the two text forms of encrypted content: the present one, which names its format, and an older one
 * in hex, still read and still written for vendor keys.
 */
import {
  type Bytes,
  bytesToHex,
  fromBase64,
  fromUtf8,
  hexToBytes,
  randomBytes,
  toBase64,
  utf8,
} from "./encoding.ts";

const BLOB_FORMAT = "aes-gcm-v1";
const IV_BYTES = 12;

export interface EncryptedPayload {
  iv: Bytes;
  /** Ends with the authentication tag. */
  ciphertext: Bytes;
}

export interface HexBlob {
  iv: string;
  ciphertext: string;
  /** Older records keep the tag apart from the ciphertext. */
  authTag?: string;
}

export const importAesKey = (key: Bytes, usage: "encrypt" | "decrypt") =>
  crypto.subtle.importKey("raw", key, "AES-GCM", false, [usage]);

export async function seal(key: CryptoKey, plaintext: Bytes): Promise<EncryptedPayload> {
  const iv = randomBytes(IV_BYTES);
  return {
    iv,
    ciphertext: new Uint8Array(await crypto.subtle.encrypt({ name: "AES-GCM", iv }, key, plaintext)),
  };
}

export async function open(key: CryptoKey, { iv, ciphertext }: EncryptedPayload): Promise<Bytes> {
  return new Uint8Array(await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key, ciphertext));
}

const toPlaintext = (value: unknown): Bytes =>
  utf8(typeof value === "string" ? value : JSON.stringify(value));

/** Text that happens to be JSON comes back as the value it describes; stored data relies on it. */
function fromPlaintext(bytes: Bytes): unknown {
  const text = fromUtf8(bytes);
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export async function encrypt(key: Bytes, value: unknown): Promise<EncryptedPayload> {
  return seal(await importAesKey(key, "encrypt"), toPlaintext(value));
}

export async function decrypt(key: Bytes, payload: EncryptedPayload): Promise<unknown> {
  return fromPlaintext(await open(await importAesKey(key, "decrypt"), payload));
}

export async function encryptBlob(key: Bytes, value: unknown): Promise<string> {
  const { iv, ciphertext } = await encrypt(key, value);
  const blob = { format: BLOB_FORMAT, iv: toBase64(iv), ciphertext: toBase64(ciphertext) };
  return toBase64(utf8(JSON.stringify(blob)));
}

export async function decryptBlob(key: Bytes, text: string): Promise<unknown> {
  const blob = JSON.parse(fromUtf8(fromBase64(text)));
  if (blob?.format !== BLOB_FORMAT) throw new Error("Unknown blob format");
  return decrypt(key, { iv: fromBase64(blob.iv), ciphertext: fromBase64(blob.ciphertext) });
}

export async function encryptHexBlob(key: Bytes, value: unknown): Promise<HexBlob> {
  const { iv, ciphertext } = await encrypt(key, value);
  return { iv: bytesToHex(iv), ciphertext: bytesToHex(ciphertext) };
}

/** Also takes a conversation that was never encrypted, and returns it as it is. */
export async function decryptLegacyBlob(key: Bytes, blob: HexBlob | string | object): Promise<unknown> {
  const record = typeof blob === "string" ? JSON.parse(blob) : blob;
  if (!record?.iv || !record.ciphertext) {
    if (record && typeof record === "object" && ("messages" in record || "tool" in record)) return record;
    throw new Error("Unknown blob format");
  }
  return decrypt(key, {
    iv: hexToBytes(record.iv),
    ciphertext: hexToBytes(record.ciphertext + (record.authTag ?? "")),
  });
}
