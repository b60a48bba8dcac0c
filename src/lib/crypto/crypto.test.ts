/*
 * Checks the folder's exports against Node's own cryptography, so that a mistake made alike in
 * writing and reading still shows. Derived keys, digests and base64 are recomputed with Node and
 * compared. Ciphertext goes both ways: Node opens what `encryptBlob` wrote, and
 * `decryptLegacyBlob` opens what Node wrote. Round trips and refusals cover the rest, and the
 * cipher tests share one fixed key that none of them changes.
 */
import { createCipheriv, createDecipheriv, createHash, hkdfSync, pbkdf2Sync } from "node:crypto";
import { describe, expect, it } from "vitest";
import { makeKeysReal } from "#tests/keyCost.ts";
import {
  cryptoModule,
  decrypt,
  decryptBlob,
  decryptLegacyBlob,
  deriveMasterKey,
  deriveSubkeys,
  encrypt,
  encryptBlob,
  encryptRecoveryBackup,
  fromBase64,
  hexToBytes,
  sha256,
  toBase64,
} from "./index.ts";

/**
 * Runs 0, 7, 14 up to 217, so no byte wraps past 255. Its 32 bytes are what makes the cipher
 * AES-256.
 */
const key = Uint8Array.from({ length: 32 }, (_, at) => at * 7);

describe("account keys", () => {
  it("derives what other implementations derive", async () => {
    makeKeysReal();
    const salt = Uint8Array.from(Buffer.from("sixteen-byte-slt"));
    // printf 'correct horse' | argon2 sixteen-byte-slt -id -t 3 -k 65536 -p 1 -l 32 -r
    const expected = "e0d2f9c3e45b8646d6217a1aa14160bf6cf59ea1c740fd69e39e292aee7b0d94";
    // The expected hash holds only for 3 passes, 65536 KiB, one lane and 32 bytes, so a change to
    // any value in `ARGON2_PARAMS` fails here.
    const { masterKey } = await deriveMasterKey("correct horse", salt);
    expect(Buffer.from(masterKey).toString("hex")).toBe(expected);

    const { encKey, authKey, recoveryKey } = await deriveSubkeys(masterKey, salt);
    const derived = [encKey, authKey, recoveryKey].map((subkey) => Buffer.from(subkey).toString("hex"));
    // Written out again instead of taken from `accountKeys.ts`, so that an edited label there
    // fails here.
    const labels = ["corvane/v1/content", "corvane/v1/sign-in", "corvane/v1/recovery"];
    expect(derived).toEqual(
      labels.map((label) => Buffer.from(hkdfSync("sha256", masterKey, salt, label, 32)).toString("hex")),
    );
  });

  it("makes a fresh salt when none is given", async () => {
    const [one, other] = await Promise.all([deriveMasterKey("same"), deriveMasterKey("same")]);
    expect(one.salt).toHaveLength(16);
    expect(one.masterKey).not.toEqual(other.masterKey);
  });
});

describe("encrypted content", () => {
  // The second column is what comes back when it differs from what went in. The string "123" is
  // stored as those three characters, which parse as JSON, so the number 123 returns.
  it.each([
    ["a plain sentence — with ünïcode \ufeff", undefined],
    [{ messages: [{ role: "user", content: "hi" }] }, undefined],
    ["123", 123],
    ["true", true],
  ])("comes back from %j", async (value, comesBackAs) => {
    const expected = comesBackAs ?? value;
    expect(await decrypt(key, await encrypt(key, value))).toEqual(expected);
    expect(await decryptBlob(key, await encryptBlob(key, value))).toEqual(expected);
  });

  it("is plain AES-256-GCM in the documented text form", async () => {
    const blob = JSON.parse(Buffer.from(await encryptBlob(key, "for other readers"), "base64").toString());
    expect(Object.keys(blob)).toEqual(["format", "iv", "ciphertext"]);
    // Web Crypto puts the 16-byte tag at the end of the ciphertext, while Node wants it handed
    // over separately. `final()` throws if the tag does not match.
    const sealed = Buffer.from(blob.ciphertext, "base64");
    const reader = createDecipheriv("aes-256-gcm", key, Buffer.from(blob.iv, "base64"));
    reader.setAuthTag(sealed.subarray(-16));
    expect(reader.update(sealed.subarray(0, -16)).toString() + reader.final()).toBe("for other readers");
  });

  it("reads older records with the tag inside or apart, and leaves plain conversations alone", async () => {
    const iv = Buffer.alloc(12, 3);
    const writer = createCipheriv("aes-256-gcm", key, iv);
    const ciphertext = Buffer.concat([writer.update('{"tool":"x"}'), writer.final()]).toString("hex");
    const authTag = writer.getAuthTag().toString("hex");
    const apart = { iv: iv.toString("hex"), ciphertext, authTag };
    expect(await decryptLegacyBlob(key, apart)).toEqual({ tool: "x" });
    expect(await decryptLegacyBlob(key, JSON.stringify(apart))).toEqual({ tool: "x" });
    expect(await decryptLegacyBlob(key, { iv: apart.iv, ciphertext: ciphertext + authTag })).toEqual({
      tool: "x",
    });
    const plain = { messages: [] };
    // `toBe` asks for the very same object, not an equal copy.
    expect(await decryptLegacyBlob(key, plain)).toBe(plain);
    await expect(decryptLegacyBlob(key, {})).rejects.toThrow("Unknown blob format");
  });

  it("refuses a wrong key, altered data and other formats", async () => {
    const payload = await encrypt(key, "secret");
    await expect(
      decrypt(
        key.map((byte) => byte ^ 1),
        payload,
      ),
    ).rejects.toThrow();
    // Changes the payload in place, so it has to follow the wrong-key check, which needs intact
    // data to prove that the key alone is refused.
    payload.ciphertext[0] = (payload.ciphertext[0] as number) ^ 1;
    await expect(decrypt(key, payload)).rejects.toThrow();
    await expect(decryptBlob(key, btoa('{"format":"other"}'))).rejects.toThrow("Unknown blob format");
  });

  it("holds conversations of several megabytes", async () => {
    // Each "ä" takes two bytes in UTF-8, which makes 6,000,000 bytes of plaintext, and base64 is
    // applied twice on top of that.
    const long = "ä".repeat(3_000_000);
    expect(await decryptBlob(key, await encryptBlob(key, long))).toBe(long);
  });
});

it("backs recovery codes up under a passphrase", async () => {
  const backup = await encryptRecoveryBackup(["a", "b"], "salt", "pass phrase");
  // The count and the hash are repeated here because the backup does not carry them: a reader has
  // to know both.
  const wrapKey = pbkdf2Sync("pass phrase", hexToBytes(backup.pbkdf2Salt), 200_000, 32, "sha256");
  const opened = await decryptLegacyBlob(Uint8Array.from(wrapKey), backup);
  expect(opened).toEqual({ codes: ["a", "b"], salt: "salt", version: 2 });
});

it("hashes and encodes as everybody else does", async () => {
  expect(await sha256("é")).toBe(createHash("sha256").update("é").digest("hex"));
  // 70,001 leaves a remainder of 2 when divided by 3, so the base64 text ends in padding.
  const bytes = Uint8Array.from({ length: 70_001 }, (_, at) => at % 251);
  expect(toBase64(bytes)).toBe(Buffer.from(bytes).toString("base64"));
  expect(fromBase64(toBase64(bytes))).toEqual(bytes);
  expect(Object.isFrozen(cryptoModule)).toBe(true);
});
