/**
 * libsodium behind one door: key pairs, signatures, derived keys, the chunked stream, and the byte forms that
 * keys travel in. Buffers with secrets are wiped by whoever made them.
 */
import { hkdfSync } from "node:crypto";
import sodium from "sodium-native";
import { createYielder } from "./yielder.ts";

export type Bytes = Uint8Array;

export function wipe(...secrets: (Bytes | undefined)[]): void {
  for (const secret of secrets) if (secret !== undefined && secret.length > 0) sodium.sodium_memzero(secret);
}

/** Runs `work` and wipes every secret that it handed to `keep`, also when it fails. */
export function withSecrets<T>(work: (keep: <S extends Bytes>(secret: S) => S) => T): T {
  const secrets: Bytes[] = [];
  try {
    return work((secret) => {
      secrets.push(secret);
      return secret;
    });
  } finally {
    wipe(...secrets);
  }
}

export function randomBytes(length: number): Buffer {
  const bytes = Buffer.alloc(length);
  sodium.randombytes_buf(bytes);
  return bytes;
}

const viewOf = (bytes: Bytes): Buffer =>
  Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export const toHex = (bytes: Bytes): string => viewOf(bytes).toString("hex");

/** Strict: text that is not whole hex bytes fails, and the message never shows the text. */
export function fromHex(text: string): Buffer {
  if (text.length % 2 !== 0 || !/^[0-9a-f]*$/i.test(text)) throw new Error("Invalid hexadecimal text");
  return Buffer.from(text, "hex");
}

export const toBase64 = (bytes: Bytes): string => viewOf(bytes).toString("base64");
export const fromBase64 = (text: string): Buffer => Buffer.from(text, "base64");

/**
 * A copy of a key given as hex or as bytes, which the caller wipes. A key of another length is refused under
 * its name.
 */
export function keyBytes(key: string | Bytes, name: string, length: number): Buffer {
  const bytes = typeof key === "string" ? fromHex(key) : Buffer.from(key);
  if (bytes.length === length) return bytes;
  wipe(bytes);
  throw new Error(`Invalid ${name} length: expected ${length}, got ${bytes.length}`);
}

// Ed25519

export function signingKeys(seed: Bytes): { publicKey: Buffer; secretKey: Buffer } {
  const publicKey = Buffer.alloc(32);
  const secretKey = Buffer.alloc(64);
  sodium.crypto_sign_seed_keypair(publicKey, secretKey, seed);
  return { publicKey, secretKey };
}

/** Signs the text's UTF-8 bytes. */
export function signText(text: string, secretKey: Bytes): Buffer {
  const signature = Buffer.alloc(64);
  sodium.crypto_sign_detached(signature, Buffer.from(text, "utf8"), secretKey);
  return signature;
}

export function verifyText(text: string, signature: Bytes, publicKey: Bytes): boolean {
  return sodium.crypto_sign_verify_detached(signature, Buffer.from(text, "utf8"), publicKey);
}

// X25519

/** Fails, rather than answering false, for a signature or key of another length. */
export const verifySignature = (
  message: string,
  signature: string | Bytes,
  publicKey: string | Bytes,
): boolean =>
  verifyText(message, keyBytes(signature, "signature", 64), keyBytes(publicKey, "public key", 32));

export function curvePublicKey(signingPublicKey: Bytes): Buffer {
  const key = Buffer.alloc(32);
  sodium.crypto_sign_ed25519_pk_to_curve25519(key, signingPublicKey);
  return key;
}

export function curveSecretKey(signingSecretKey: Bytes): Buffer {
  const key = Buffer.alloc(32);
  sodium.crypto_sign_ed25519_sk_to_curve25519(key, signingSecretKey);
  return key;
}

export function curveBase(secretKey: Bytes): Buffer {
  const key = Buffer.alloc(32);
  sodium.crypto_scalarmult_base(key, secretKey);
  return key;
}

/** Fails for a point of low order, whose shared secret anybody would know. */
export function curveShared(secretKey: Bytes, publicKey: Bytes): Buffer {
  const shared = Buffer.alloc(32);
  sodium.crypto_scalarmult(shared, secretKey, publicKey);
  if (shared.every((byte) => byte === 0)) throw new Error("Invalid public key");
  return shared;
}

// Derived keys

/** `context` has exactly 8 bytes. */
export function deriveKey(key: Bytes, subkeyId: number, context: string, length = 32): Buffer {
  const derived = Buffer.alloc(length);
  sodium.crypto_kdf_derive_from_key(derived, subkeyId, Buffer.from(context, "utf8"), key);
  return derived;
}

/** HKDF-SHA-256, for secrets that several key exchanges made together. */
export const hkdf = (secret: Bytes, salt: Bytes, info: Bytes, length: number): Buffer =>
  Buffer.from(hkdfSync("sha256", secret, salt, info, length));

// XChaCha20-Poly1305

const TAG_BYTES = sodium.crypto_aead_xchacha20poly1305_ietf_ABYTES;

export function seal(plain: Bytes, associated: Bytes, nonce: Bytes, key: Bytes): Buffer {
  const sealed = Buffer.alloc(plain.length + TAG_BYTES);
  sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(sealed, plain, associated, null, nonce, key);
  return sealed;
}

/** Fails when anything was changed. */
export function unseal(sealed: Bytes, associated: Bytes, nonce: Bytes, key: Bytes): Buffer {
  const plain = Buffer.alloc(sealed.length - TAG_BYTES);
  sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(plain, null, sealed, associated, nonce, key);
  return plain;
}

// XSalsa20-Poly1305 in pieces

export const BOX_TAG_BYTES = sodium.crypto_secretbox_MACBYTES;
export const BOX_NONCE_BYTES = sodium.crypto_secretbox_NONCEBYTES;

export interface BoxInPieces {
  /** Turns the next piece of the message into ciphertext, or back. */
  cipher(piece: Bytes): void;
  /** Takes in the next piece of the ciphertext, in order. */
  authenticate(piece: Bytes): void;
  /** The tag of all that was taken in. It ends the work and wipes what it was done with. */
  finish(): Buffer;
}

/** Together the same box as `crypto_secretbox_easy`, which would hold up the window while it seals a large one. */
export function boxInPieces(nonce: Bytes, key: Bytes): BoxInPieces {
  const stream = Buffer.alloc(sodium.crypto_stream_xor_STATEBYTES);
  const mac = Buffer.alloc(sodium.crypto_onetimeauth_STATEBYTES);
  const macKey = Buffer.alloc(32);
  sodium.crypto_stream_xor_init(stream, nonce, key);
  // The tag's key is the beginning of the key stream.
  sodium.crypto_stream_xor_update(stream, macKey, macKey);
  sodium.crypto_onetimeauth_init(mac, macKey);
  wipe(macKey);
  return {
    cipher: (piece) => sodium.crypto_stream_xor_update(stream, piece, piece),
    authenticate: (piece) => sodium.crypto_onetimeauth_update(mac, piece),
    finish() {
      const tag = Buffer.alloc(BOX_TAG_BYTES);
      sodium.crypto_onetimeauth_final(mac, tag);
      wipe(stream, mac);
      return tag;
    },
  };
}

// The chunked stream

const HEADER = sodium.crypto_secretstream_xchacha20poly1305_HEADERBYTES;
const OVERHEAD = sodium.crypto_secretstream_xchacha20poly1305_ABYTES;
const TAG_MESSAGE = sodium.crypto_secretstream_xchacha20poly1305_TAG_MESSAGE;
const TAG_FINAL = sodium.crypto_secretstream_xchacha20poly1305_TAG_FINAL;
const streamState = () => Buffer.alloc(sodium.crypto_secretstream_xchacha20poly1305_STATEBYTES);

/** Seals one chunk with each step. */
function* sealing(plain: Bytes, key: Bytes, chunkSize: number): Generator<undefined, Buffer> {
  const chunks = Math.max(1, Math.ceil(plain.length / chunkSize));
  const sealed = Buffer.allocUnsafeSlow(HEADER + chunks * (4 + OVERHEAD) + plain.length);
  const state = streamState();
  try {
    sodium.crypto_secretstream_xchacha20poly1305_init_push(state, sealed.subarray(0, HEADER), key);
    let to = HEADER;
    for (let chunk = 0; chunk < chunks; chunk++) {
      const part = plain.subarray(chunk * chunkSize, (chunk + 1) * chunkSize);
      to = sealed.writeUInt32LE(part.length + OVERHEAD, to);
      const box = sealed.subarray(to, to + part.length + OVERHEAD);
      const tag = chunk === chunks - 1 ? TAG_FINAL : TAG_MESSAGE;
      sodium.crypto_secretstream_xchacha20poly1305_push(state, box, part, null, tag);
      to += box.length;
      yield;
    }
    return sealed;
  } finally {
    wipe(state);
  }
}

/** Header, then each chunk behind its length; the last chunk carries the final tag. */
export function sealStream(plain: Bytes, key: Bytes, chunkSize: number): Buffer {
  const steps = sealing(plain, key, chunkSize);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/** As `sealStream`, but it yields to the event loop, so that the window stays responsive. */
export async function sealStreamYielding(plain: Bytes, key: Bytes, chunkSize: number): Promise<Buffer> {
  const steps = sealing(plain, key, chunkSize);
  const yieldIfDue = createYielder();
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
    await yieldIfDue();
  }
}

/** Fails unless every chunk up to the final one opens; what follows the final chunk is not read. */
export function openStream(sealed: Bytes, key: Bytes): Buffer {
  const from = viewOf(sealed);
  const state = streamState();
  const tag = Buffer.alloc(1);
  const plain = Buffer.allocUnsafeSlow(Math.max(0, from.length - HEADER - 4 - OVERHEAD));
  let length = 0;
  try {
    sodium.crypto_secretstream_xchacha20poly1305_init_pull(state, from.subarray(0, HEADER), key);
    for (let at = HEADER; tag[0] !== TAG_FINAL; ) {
      if (from.length - at < 4) throw new Error("Corrupt ciphertext: truncated chunk length");
      const size = from.readUInt32LE(at);
      at += 4;
      if (size < OVERHEAD || size > from.length - at) {
        throw new Error("Corrupt ciphertext: invalid chunk length");
      }
      const part = plain.subarray(length, length + size - OVERHEAD);
      const box = from.subarray(at, at + size);
      sodium.crypto_secretstream_xchacha20poly1305_pull(state, part, tag, box, null);
      length += part.length;
      at += size;
    }
    return plain.subarray(0, length);
  } catch (failure) {
    wipe(plain);
    throw failure;
  } finally {
    wipe(state);
  }
}
