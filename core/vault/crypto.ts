/**
 * Every cryptographic step of the vaults: device keys from one seed, content keys wrapped for one device by
 * X25519 and ML-KEM-768 together, and the sealed streams that all content is stored in. The byte layouts are
 * what other devices read. Nothing is kept between calls, and every secret made on the way is wiped.
 */
import { createHash } from "node:crypto";
import { ml_kem768 as kem } from "@noble/post-quantum/ml-kem.js";
import {
  type Bytes,
  curveBase,
  curvePublicKey,
  curveSecretKey,
  curveShared,
  deriveKey,
  fromHex,
  hkdf,
  keyBytes,
  openStream,
  randomBytes,
  seal,
  sealStream,
  signingKeys,
  toHex,
  unseal,
  wipe,
  withSecrets,
} from "#node/sodium.ts";
import { DEVICE_KEM_CONTEXT, DEVICE_SIGN_CONTEXT, HYBRID_INFO, RECOVERY_CONTEXT } from "../shared/labels.ts";
import type { RecoveryKeys, VaultDeviceKeys } from "./types.ts";

/**
 * First byte of each wrap. It also goes into the derived key and the associated data, so a change
 * here makes stored wraps unreadable.
 */
export const WRAP_SUITE_HYBRID = 1;
export const MAX_CONTENT_KEY_BYTES = 1024;
export const DEFAULT_CHUNK_SIZE = 65_536;

const SUITE = Buffer.from([WRAP_SUITE_HYBRID]);
const KEM_PUBLIC = 1184;
const KEM_SECRET = 2400;
const KEM_CIPHERTEXT = 1088;
const STREAM_HEADER = 24;
/**
 * Everything ahead of the sealed box: suite byte, KEM ciphertext, ephemeral public key and nonce,
 * so 1 + 1088 + 32 + 24 = 1145 bytes.
 */
const HYBRID_HEADER_BYTES = 1 + KEM_CIPHERTEXT + 32 + 24;
const BOX_TAG = 16;
/** FIPS 203 puts the encapsulation key inside the decapsulation key, behind the 1,152 bytes of its own. */
const KEM_PUBLIC_AT = 1152;

const sha256 = (bytes: Bytes) => createHash("sha256").update(bytes).digest();

// Device keys

export const generateDeviceSeed = (): string => withSecrets((keep) => toHex(keep(randomBytes(32))));

/**
 * The same seed gives the same two key pairs, which is what lets a device be rebuilt from its seed
 * alone. The contexts keep the signing secret and the KEM secret apart although both use subkey 1.
 * The buffers are wiped on return, but the hex strings handed out are not.
 */
export function deviceKeysFromSeed(seedHex: string): VaultDeviceKeys {
  return withSecrets((keep) => {
    const seed = keep(keyBytes(seedHex, "device seed", 32));
    const signing = signingKeys(keep(deriveKey(seed, 1, DEVICE_SIGN_CONTEXT)));
    keep(signing.secretKey);
    // ML-KEM key generation takes 64 bytes of seed and is deterministic when they are given.
    const encapsulation = kem.keygen(keep(deriveKey(seed, 1, DEVICE_KEM_CONTEXT, 64)));
    keep(encapsulation.secretKey);
    return {
      publicKey: toHex(signing.publicKey),
      privateKey: toHex(signing.secretKey),
      kemPublicKey: toHex(encapsulation.publicKey),
      kemSecretKey: toHex(encapsulation.secretKey),
    };
  });
}

export const generateDeviceKeys = (): VaultDeviceKeys => deviceKeysFromSeed(generateDeviceSeed());

export const publicDeviceKeys = ({ publicKey, kemPublicKey }: VaultDeviceKeys) => ({
  publicKey,
  kemPublicKey,
});

/** Device keys use subkey 1, so a secret derived here never equals one of theirs. */
export function deriveSecretFromDeviceSeed(seedHex: string, context: string): string {
  return withSecrets((keep) => {
    const seed = keep(keyBytes(seedHex, "device seed", 32));
    // Limiting the characters to ASCII makes eight characters equal eight bytes. An "é" would
    // count as one character here but take two bytes in UTF-8.
    if (!/^[\0-\x7f]{8}$/.test(context)) {
      throw new Error("derive context must be exactly 8 ASCII characters");
    }
    return toHex(keep(deriveKey(seed, 2, context)));
  });
}

const RECOVERY_ID = "identity:";
/** Whether a recovery phrase opens what has a key for this recipient. */
export const isRecoveryId = (recipientId: string): boolean => recipientId.startsWith(RECOVERY_ID);

/** From the identity's signing key, whose first half is the seed that the 24 words encode. */
export function recoveryKeysFromIdentity(publicKey: string, secretKey: string): RecoveryKeys {
  // The first 64 hex digits are 32 bytes. They pass through subkey 2 before they serve as a device
  // seed, so the recovery keys differ from keys made directly from the identity's seed.
  const seed = deriveSecretFromDeviceSeed(secretKey.slice(0, 64), RECOVERY_CONTEXT);
  return { ...deviceKeysFromSeed(seed), id: RECOVERY_ID + publicKey };
}

// Content keys

export const generateContentKey = (): Buffer => randomBytes(32);

/**
 * A field left out is drawn at random. A fixed nonce or ephemeral key suits only reproducible
 * output, as both must be fresh for a real wrap.
 */
interface WrapRandomness {
  ephemeralSecretKey?: string | Bytes;
  kemMessage?: string | Bytes;
  nonce?: string | Bytes;
}

/** Both shared secrets and everything public about this wrap go into the key that seals it. */
function wrapKey(
  shared: { curve: Bytes; kem: Bytes },
  ephemeral: Bytes,
  ciphertext: Bytes,
  recipient: { curve: Bytes; kem: Bytes },
): Buffer {
  // This is a new copy of both secrets, which the caller's cleanup doesn't know of, so it is wiped
  // here even when the derivation throws.
  const input = Buffer.concat([shared.curve, shared.kem]);
  // The order is part of the format, because wrapping and unwrapping must build identical bytes.
  // The two long KEM values enter as 32-byte hashes, so all parts behind the label have a fixed
  // length.
  const info = Buffer.concat([
    Buffer.from(HYBRID_INFO, "ascii"),
    SUITE,
    ephemeral,
    sha256(ciphertext),
    recipient.curve,
    sha256(recipient.kem),
  ]);
  try {
    return hkdf(input, Buffer.alloc(0), info, 32);
  } finally {
    wipe(input);
  }
}

/**
 * The ephemeral key stands before the ciphertext here, while the wrap itself stores them the other
 * way round. Both orders are fixed by what existing wraps contain.
 */
const associatedData = (ephemeral: Bytes, ciphertext: Bytes) => Buffer.concat([SUITE, ephemeral, ciphertext]);

function wrapWithRandomness(
  contentKey: Bytes,
  recipientPublicKey: string | Bytes,
  recipientKemPublicKey: string | Bytes,
  given: WrapRandomness,
): string {
  if (contentKey.length < 1 || contentKey.length > MAX_CONTENT_KEY_BYTES) {
    throw new Error("Content key must be 1-1024 bytes");
  }
  return withSecrets((keep) => {
    const random = (chosen: string | Bytes | undefined, name: string, length: number) =>
      keep(chosen === undefined ? randomBytes(length) : keyBytes(chosen, name, length));
    // Recipients publish a signing key, which is converted to its X25519 form here. unwrapKey
    // converts the secret half in the same way, and so both sides reach the same shared secret.
    const recipient = {
      curve: curvePublicKey(keyBytes(recipientPublicKey, "public key", 32)),
      kem: keyBytes(recipientKemPublicKey, "KEM public key", KEM_PUBLIC),
    };
    const ephemeralSecret = random(given.ephemeralSecretKey, "ephemeral secret key", 32);
    const ephemeral = curveBase(ephemeralSecret);
    let curve: Buffer;
    try {
      curve = keep(curveShared(ephemeralSecret, recipient.curve));
    } catch {
      throw new Error("Invalid recipient public key");
    }
    const { cipherText, sharedSecret } = kem.encapsulate(
      recipient.kem,
      random(given.kemMessage, "KEM message", 32),
    );
    const shared = { curve, kem: keep(sharedSecret) };
    const key = keep(wrapKey(shared, ephemeral, cipherText, recipient));
    // The nonce is no secret and travels in the wrap, so it isn't registered for wiping.
    const nonce = given.nonce === undefined ? randomBytes(24) : keyBytes(given.nonce, "nonce", 24);
    const box = seal(contentKey, associatedData(ephemeral, cipherText), nonce, key);
    // unwrapKey cuts the wrap at these same offsets.
    return toHex(Buffer.concat([SUITE, cipherText, ephemeral, nonce, box]));
  });
}

export const wrapKeyForRecipient = (
  contentKey: Bytes,
  recipientPublicKey: string | Bytes,
  recipientKemPublicKey: string | Bytes,
): string => wrapWithRandomness(contentKey, recipientPublicKey, recipientKemPublicKey, {});

/** The same wrap from known random inputs, to compare its bytes with another implementation's. */
export const wrapKeyForGoldenVector = wrapWithRandomness;

const UNWRAP_FAILED = "Failed to unwrap key: wrong device or corrupted data";

/** The caller wipes the content key. */
export function unwrapKey(
  wrapped: string,
  keys: Pick<VaultDeviceKeys, "publicKey" | "privateKey" | "kemSecretKey">,
): Buffer {
  let wrap: Buffer;
  try {
    wrap = fromHex(wrapped);
  } catch {
    throw new Error(UNWRAP_FAILED);
  }
  // An empty content key is never wrapped, so at least one byte follows the header and tag: 1145 +
  // 16 + 1 = 1162 bytes. The longest wrap has 1161 + 1024 = 2185.
  const shortest = HYBRID_HEADER_BYTES + BOX_TAG + 1;
  if (
    wrap.length < shortest ||
    wrap.length > shortest - 1 + MAX_CONTENT_KEY_BYTES ||
    wrap[0] !== WRAP_SUITE_HYBRID
  ) {
    throw new Error(UNWRAP_FAILED);
  }
  return withSecrets((keep) => {
    const kemSecret = keep(keyBytes(keys.kemSecretKey, "KEM secret key", KEM_SECRET));
    const signingSecret = keep(keyBytes(keys.privateKey, "private key", 64));
    // The recipient's public keys are part of the derived key, so they are needed again here. The
    // KEM one is cut out of the secret key, at bytes 1152 to 2335.
    const own = {
      curve: curvePublicKey(keyBytes(keys.publicKey, "public key", 32)),
      kem: kemSecret.subarray(KEM_PUBLIC_AT, KEM_PUBLIC_AT + KEM_PUBLIC),
    };
    const ciphertext = wrap.subarray(1, 1 + KEM_CIPHERTEXT);
    const ephemeral = wrap.subarray(1 + KEM_CIPHERTEXT, 1 + KEM_CIPHERTEXT + 32);
    const nonce = wrap.subarray(HYBRID_HEADER_BYTES - 24, HYBRID_HEADER_BYTES);
    // ML-KEM doesn't report a wrong key or an altered ciphertext of the right length: it returns a
    // different secret. The mismatch shows only when the box fails to open, and each failure in
    // this block gets the same message.
    try {
      const shared = {
        curve: keep(curveShared(keep(curveSecretKey(signingSecret)), ephemeral)),
        kem: keep(kem.decapsulate(ciphertext, kemSecret)),
      };
      const key = keep(wrapKey(shared, ephemeral, ciphertext, own));
      return unseal(wrap.subarray(HYBRID_HEADER_BYTES), associatedData(ephemeral, ciphertext), nonce, key);
    } catch {
      throw new Error(UNWRAP_FAILED);
    }
  });
}

// Content

export function encryptStream(
  plain: Bytes,
  contentKey: Bytes,
  { chunkSize = DEFAULT_CHUNK_SIZE }: { chunkSize?: number } = {},
): Buffer {
  return sealStream(plain, contentKey, chunkSize);
}

export function decryptStream(sealed: Bytes, contentKey: Bytes): Buffer {
  if (sealed.length < STREAM_HEADER) throw new Error("Corrupt ciphertext: missing header");
  try {
    return openStream(sealed, contentKey);
  } catch (cause) {
    // The underlying error stays attached as the cause, unlike in unwrapKey, which drops it.
    throw new Error("Decryption failed: data corrupted or wrong key", { cause });
  }
}
