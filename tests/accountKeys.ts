/** An account's keys as a browser makes them, for tests and samples that set an account up without its pages. */
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { deriveSignInKeys } from "#src/lib/crypto/accountKeys.ts";
import { encryptHexBlob } from "#src/lib/crypto/cipher.ts";

export const PASSWORD = "correct horse battery";

async function deriveTestKeys() {
  const { encKey, authKeyHex, salt } = await deriveSignInKeys(PASSWORD);
  return {
    /** The content key. */
    encKey,
    salt,
    /** What registering and signing in send. */
    proof: { authKeyHex, argon2Salt: btoa(String.fromCharCode(...salt)) },
    /** The body that stores the test vendor's key for a vendor. */
    vendorKey: { key_blob: JSON.stringify(await encryptHexBlob(encKey, TEST_KEY)) },
  };
}

let keys: ReturnType<typeof deriveTestKeys> | undefined;
/** Derived once for all accounts: it takes half a second. */
export function testKeys() {
  keys ??= deriveTestKeys();
  return keys;
}
