/*
 * Checks the vault's cryptography from three sides: against fixed results, against damaged or
 * misfit input, and against a second implementation. The first group derives device keys from a
 * seed, wraps content keys for them and opens the wraps again, and also runs the ML-KEM library on
 * its own. The second seals and opens streams with one key made for the whole group. Its last test
 * needs `/usr/bin/python3` with PyNaCl installed.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { ml_kem768 } from "@noble/post-quantum/ml-kem.js";
import { describe, expect, test } from "vitest";
import { toHex } from "#node/sodium.ts";
import {
  decryptStream,
  deriveSecretFromDeviceSeed,
  deviceKeysFromSeed,
  encryptStream,
  generateContentKey,
  generateDeviceKeys,
  unwrapKey,
  wrapKeyForGoldenVector,
  wrapKeyForRecipient,
} from "./crypto.ts";

/**
 * Hashes the bytes that the hex text stands for, not the text, which keeps long keys and wraps
 * short in the expectations.
 */
const sha256 = (hex: string) => createHash("sha256").update(Buffer.from(hex, "hex")).digest("hex");
/**
 * The bytes 0 to 31 in order, fixed so that everything derived from them can be compared with
 * constants.
 */
const seed = toHex(Uint8Array.from({ length: 32 }, (_, at) => at));

describe("device keys and wraps", () => {
  // Computed with another build of libsodium, its own ML-KEM-768 and HKDF written out as two HMACs.
  test("agree byte for byte with another implementation", () => {
    const keys = deviceKeysFromSeed(seed);
    expect(keys.publicKey).toBe("6bc4ad88e912079f4be791ba7af3697291c2145eb9df5f16000084aaaba8c385");
    expect(sha256(keys.kemPublicKey)).toBe(
      "5f5fda8db4f462db7833efe5a864409886f1f761b35eb58b0c60d3bdd8b3bc1c",
    );
    expect(sha256(keys.kemSecretKey)).toBe(
      "a793768b646e7e36b577fe7bae0123b082bfbdec9a0dd4aad2d20191dedea331",
    );
    expect(deriveSecretFromDeviceSeed(seed, "crvwspes")).toBe(
      "90e662c905dffd2ddd782135c45dc14dd548b100c7b4d68369d3bd012cd25145",
    );
    // Ephemeral key, KEM message and nonce are normally fresh for each wrap. Fixing all three
    // makes the output repeatable, without which no hash could be expected.
    const wrap = wrapKeyForGoldenVector(Buffer.alloc(32, 0x42), keys.publicKey, keys.kemPublicKey, {
      ephemeralSecretKey: Buffer.alloc(32, 0x11),
      kemMessage: Buffer.alloc(32, 0x22),
      nonce: Buffer.alloc(24, 0x33),
    });
    expect(sha256(wrap)).toBe("4fb84970c8ba531988513e042ffdf69f9be43456a95ebd7251a0c0eeba6efca1");
    expect(unwrapKey(wrap, keys)).toEqual(Buffer.alloc(32, 0x42));
  });

  test("a wrap opens only unchanged and only for its device", () => {
    const keys = generateDeviceKeys();
    const contentKey = generateContentKey();
    const wrap = wrapKeyForRecipient(contentKey, keys.publicKey, keys.kemPublicKey);
    // Hex digits for 1193 bytes: 1 for the suite, 1088 of ML-KEM ciphertext, 32 of ephemeral key,
    // 24 of nonce, and 48 for the 32-byte content key with its 16-byte tag.
    expect(wrap).toHaveLength(2386);
    // Wrapping the same key twice must differ, since each wrap draws its own random values.
    expect(wrapKeyForRecipient(contentKey, keys.publicKey, keys.kemPublicKey)).not.toBe(wrap);
    expect(unwrapKey(wrap, keys)).toEqual(contentKey);

    const refused = "Failed to unwrap key: wrong device or corrupted data";
    expect(() => unwrapKey(wrap, generateDeviceKeys())).toThrow(refused);
    // One byte of each field: suite, ML-KEM ciphertext, ephemeral key, nonce, box, tag.
    for (const at of [0, 1, 1088, 1089, 1120, 1121, 1145, 1192]) {
      const changed = Buffer.from(wrap, "hex");
      // XOR with 2 flips a single bit, so the byte is sure to differ from what it was.
      changed[at] = (changed[at] ?? 0) ^ 2;
      expect(() => unwrapKey(toHex(changed), keys), `byte ${at}`).toThrow(refused);
    }
    // Bytes 1089 to 1120 are the ephemeral public key; all zeros is a point of low order, with
    // which X25519 yields no usable shared secret.
    const lowOrder = Buffer.from(wrap, "hex").fill(0, 1089, 1121);
    // The cut wrap has 1160 bytes, which leaves 15 after the nonce, one too few for a tag. The
    // lengthened one has 2186, leaving 1041: a 16-byte tag and 1025 bytes of key, one over the
    // limit. Text that isn't hex must fail with the same message as damaged data.
    for (const bad of [toHex(lowOrder), wrap.slice(0, 2320), `${wrap}${"00".repeat(993)}`, "no hex", ""]) {
      expect(() => unwrapKey(bad, keys)).toThrow(refused);
    }
  });

  test("refuses keys of a wrong length or of low order", () => {
    const keys = generateDeviceKeys();
    const wrap = (key: Uint8Array, publicKey = keys.publicKey, kem = keys.kemPublicKey) =>
      wrapKeyForRecipient(key, publicKey, kem);
    // The longest content key allowed, followed by the first length beyond it.
    expect(unwrapKey(wrap(Buffer.alloc(1024, 7)), keys)).toEqual(Buffer.alloc(1024, 7));
    expect(() => wrap(Buffer.alloc(1025))).toThrow("Content key must be 1-1024 bytes");
    expect(() => wrap(Buffer.alloc(0))).toThrow("Content key must be 1-1024 bytes");
    expect(() => wrap(generateContentKey(), "00")).toThrow("Invalid public key length: expected 32, got 1");
    expect(() => wrap(generateContentKey(), keys.publicKey, "00")).toThrow(
      "Invalid KEM public key length: expected 1184, got 1",
    );
    // The right length, but the point with coordinate 1 has low order. Only the refusal is checked
    // here, not its wording.
    expect(() => wrap(generateContentKey(), `01${"00".repeat(31)}`)).toThrow();
    expect(() => deviceKeysFromSeed(seed.slice(2))).toThrow(
      "Invalid device seed length: expected 32, got 31",
    );
    // One character short, one too many, and eight characters of which the first isn't ASCII and
    // takes two bytes in UTF-8.
    for (const context of ["seven77", "nine99999", "ümlaut88"]) {
      expect(() => deriveSecretFromDeviceSeed(seed, context)).toThrow(
        "derive context must be exactly 8 ASCII characters",
      );
    }
  });

  // The published test that goes through a hundred keys, encapsulations and refused ciphertexts (C2SP/CCTV).
  test("ML-KEM-768 is that of FIPS 203", () => {
    const rounds = 100;
    const [seed, message, foreign] = [64, 32, 1088];
    // 64 + 32 + 1088 = 1184 bytes for each round, cut from one long SHAKE128 output, so the inputs
    // are the same on every run.
    const perRound = seed + message + foreign;
    const random = createHash("shake128", { outputLength: rounds * perRound }).digest();
    const results = createHash("shake128", { outputLength: 32 });
    for (let at = 0; at < random.length; at += perRound) {
      const part = (from: number, length: number) => random.subarray(at + from, at + from + length);
      const { publicKey, secretKey } = ml_kem768.keygen(part(0, seed));
      const { cipherText, sharedSecret } = ml_kem768.encapsulate(publicKey, part(seed, message));
      expect(ml_kem768.decapsulate(cipherText, secretKey)).toEqual(sharedSecret);
      // Random bytes of the right length are no valid ciphertext for this key. ML-KEM doesn't
      // report that but returns a secret derived from the key and the ciphertext, so this result
      // can go into the hash too.
      const refused = ml_kem768.decapsulate(part(seed + message, foreign), secretKey);
      // The order matters, as one digest covers the results of all rounds.
      for (const result of [publicKey, cipherText, sharedSecret, refused]) results.update(result);
    }
    expect(results.digest("hex")).toBe("1114b1b6699ed191734fa339376afa7e285c9e6acf6ff0177d346696ce564415");
  });
});

describe("the sealed stream", () => {
  const key = generateContentKey();
  const corrupt = "Decryption failed: data corrupted or wrong key";

  // A stream costs 24 bytes of header plus 21 for each chunk, 4 for its length and 17 for the
  // seal, with at most 65,536 bytes of content per chunk. Empty input still takes one chunk, hence
  // 45. One byte over a full chunk starts a second: 65,537 + 24 + 42 = 65,603.
  test.each([
    [0, 45],
    [65_535, 65_580],
    [65_536, 65_581],
    [65_537, 65_603],
    [200_000, 200_000 + 24 + 4 * 21],
  ])("%i bytes take %i", (length, sealedLength) => {
    const plain = Buffer.alloc(length, "corvane");
    const sealed = encryptStream(plain, key);
    expect(sealed).toHaveLength(sealedLength);
    expect(decryptStream(sealed, key).equals(plain)).toBe(true);
    // Reading stops at the chunk marked as final, so bytes after it are ignored and not refused.
    expect(decryptStream(Buffer.concat([sealed, Buffer.alloc(9)]), key).equals(plain)).toBe(true);
  });

  test("is refused when cut, changed or under another key", () => {
    const sealed = encryptStream(Buffer.alloc(100_000, 1), key);
    expect(() => decryptStream(sealed.subarray(0, 23), key)).toThrow("Corrupt ciphertext: missing header");
    // The end of the first chunk. Cutting there leaves only whole, genuine chunks, so the loss
    // shows solely by the missing final mark.
    const firstChunk = 24 + 4 + 65_536 + 17;
    const longer = Buffer.from(sealed);
    // The chunk length follows the 24-byte header. This claims over four billion bytes, far more
    // than the buffer holds.
    longer.writeUInt32LE(0xffffffff, 24);
    for (const bad of [
      sealed.subarray(0, 24),
      sealed.subarray(0, 26),
      sealed.subarray(0, 1000),
      sealed.subarray(0, firstChunk),
      longer,
    ]) {
      expect(() => decryptStream(bad, key)).toThrow(corrupt);
    }
    expect(() => decryptStream(sealed, generateContentKey())).toThrow(corrupt);
  });

  test("is understood by PyNaCl, in both directions", () => {
    // Opens the stream chunk by chunk until tag 3, the final one, and asserts that nothing
    // follows. It then seals the reversed content in chunks of 1000 bytes, so `decryptStream` must
    // go by the stored lengths and can't count on chunks of 65,536. Reversing also means that an
    // echo of the input would not pass.
    const script = `
import sys, struct
import nacl.bindings as n
key, data = bytes.fromhex(sys.argv[1]), sys.stdin.buffer.read()
state, at, plain, tag = n.crypto_secretstream_xchacha20poly1305_state(), 24, b"", 0
n.crypto_secretstream_xchacha20poly1305_init_pull(state, data[:24], key)
while tag != 3:
    size, = struct.unpack("<I", data[at:at + 4])
    part, tag = n.crypto_secretstream_xchacha20poly1305_pull(state, data[at + 4:at + 4 + size])
    plain, at = plain + part, at + 4 + size
assert at == len(data)
state = n.crypto_secretstream_xchacha20poly1305_state()
out = n.crypto_secretstream_xchacha20poly1305_init_push(state, key)
plain = plain[::-1]
for i in range(0, len(plain), 1000):
    box = n.crypto_secretstream_xchacha20poly1305_push(state, plain[i:i + 1000], None, 3 if i + 1000 >= len(plain) else 0)
    out += struct.pack("<I", len(box)) + box
sys.stdout.buffer.write(out)`;
    // 65,536 is not a multiple of 251, so the chunks start at different points of the pattern and
    // swapped ones would be noticed.
    const plain = Buffer.from(Uint8Array.from({ length: 150_000 }, (_, at) => at % 251));
    const answer = spawnSync("/usr/bin/python3", ["-c", script, toHex(key)], {
      input: encryptStream(plain, key),
      maxBuffer: 1e7,
    });
    // Checked first, because a Python traceback here tells more than the failed decryption that
    // would follow.
    expect(answer.stderr.toString()).toBe("");
    expect(decryptStream(answer.stdout, key).equals(Buffer.from(plain).reverse())).toBe(true);
  });
});
