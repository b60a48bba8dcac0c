/*
 * Compares the wrappers around libsodium and Node's HKDF with published vectors, given as hex and
 * compared as hex. Signatures, key exchange and derivation run once per table row, while the
 * sealed box makes a round trip. Changed messages or associated data must be noticed as well, so a
 * wrapper that merely returns the right bytes is not enough.
 */
import { expect, test } from "vitest";
import { curveShared, hkdf, seal, signingKeys, signText, toHex, unseal, verifyText } from "./sodium.ts";

const hex = (text: string) => Buffer.from(text, "hex");
/**
 * Counts upwards from `from`: `bytes(0xf0, 10)` gives f0 to f9.
 */
const bytes = (from: number, length: number) => Buffer.from(Array.from({ length }, (_, at) => from + at));

// RFC 8032, 7.1: the tests whose messages are texts.
test.each([
  [
    "",
    "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
    "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a",
    "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b",
  ],
  [
    "r",
    "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
    "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c",
    "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00",
  ],
])("Ed25519 signs %j", (message, seed, publicKey, signature) => {
  // The seed only yields the pair. Signing takes the 64-byte secret key made from it, not the
  // 32-byte seed.
  const keys = signingKeys(hex(seed));
  expect(toHex(keys.publicKey)).toBe(publicKey);
  expect(toHex(signText(message, keys.secretKey))).toBe(signature);
  expect(verifyText(message, hex(signature), keys.publicKey)).toBe(true);
  // One more letter makes the signature wrong, which is answered with false, not with an
  // exception.
  expect(verifyText(`${message}s`, hex(signature), keys.publicKey)).toBe(false);
});

// RFC 7748, 5.2.
test.each([
  [
    "a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4",
    "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c",
    "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552",
  ],
  [
    "4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d",
    "e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493",
    "95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957",
  ],
])("X25519 of %s", (secretKey, publicKey, shared) => {
  expect(toHex(curveShared(hex(secretKey), hex(publicKey)))).toBe(shared);
  expect(() => curveShared(hex(secretKey), Buffer.alloc(32))).toThrow();
});

// RFC 5869, A.1 to A.3.
test.each([
  [
    "short inputs",
    Buffer.alloc(22, 0x0b),
    bytes(0, 13),
    bytes(0xf0, 10),
    "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865",
  ],
  [
    "long inputs",
    bytes(0, 80),
    bytes(0x60, 80),
    bytes(0xb0, 80),
    "b11e398dc80327a1c8e7f78c596a49344f012eda2d4efad8a050cc4c19afa97c59045a99cac7827271cb41c65e590e09da3275600c2f09b8367793a9aca3db71cc30c58179ec3e87c14c01d5c1f3434f1d87",
  ],
  [
    "neither salt nor info",
    Buffer.alloc(22, 0x0b),
    Buffer.alloc(0),
    Buffer.alloc(0),
    "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8",
  ],
])("HKDF-SHA-256 with %s", (_, secret, salt, info, derived) => {
  // Two hex digits make a byte, so the 84 digits of the first row ask for 42 bytes. That is more
  // than one SHA-256 block of 32, so the expansion has to chain blocks.
  expect(toHex(hkdf(secret, salt, info, derived.length / 2))).toBe(derived);
});

// draft-irtf-cfrg-xchacha, A.3.1.
test("XChaCha20-Poly1305 seals and opens", () => {
  const text = Buffer.from(
    "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.",
  );
  // The nonce has 24 bytes, 40 to 57 in hex, and the key 32, from 80 to 9f.
  const [associated, nonce, key] = [hex("50515253c0c1c2c3c4c5c6c7"), bytes(0x40, 24), bytes(0x80, 32)];
  // The tag follows the ciphertext in the same buffer: the last 16 bytes, which the expected value
  // has as its second string.
  const sealed = seal(text, associated, nonce, key);
  expect(toHex(sealed)).toBe(
    "bd6d179d3e83d43b9576579493c0e939572a1700252bfaccbed2902c21396cbb731c7f1b0b4aa6440bf3a82f4eda7e39ae64c6708c54c216cb96b72e1213b4522f8c9ba40db5d945b11b69b982c1bb9e3f3fac2bc369488f76b2383565d3fff921f9664c97637da9768812f615c68b13b52e" +
      "c0875924c1c7987947deafd8780acf49",
  );
  expect(unseal(sealed, associated, nonce, key)).toEqual(text);
  // Associated data of the same length but other content fails the tag, and `unseal` throws
  // instead of returning text.
  expect(() => unseal(sealed, Buffer.alloc(12), nonce, key)).toThrow();
});
