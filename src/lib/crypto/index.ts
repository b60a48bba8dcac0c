/** The web app's cryptography. Nothing in this folder talks to the network. */
import { deriveMasterKey, deriveSubkeys } from "./accountKeys.ts";
import { decrypt, decryptBlob, decryptLegacyBlob, encrypt, encryptBlob } from "./cipher.ts";
import { encryptRecoveryBackup, sha256 } from "./recovery.ts";

export * from "./accountKeys.ts";
export { ARGON2_PARAMS } from "./argon2Params.ts";
export * from "./cipher.ts";
export * from "./contentKey.ts";
export * from "./encoding.ts";
export * from "./recovery.ts";

/**
 * The list is kept by hand: a new export in one of the modules reaches importers through the lines
 * above, but joins this object only when it is added here. Freezing stops its members from being
 * replaced.
 */
export const cryptoModule = Object.freeze({
  decrypt,
  decryptBlob,
  decryptLegacyBlob,
  deriveMasterKey,
  deriveSubkeys,
  encrypt,
  encryptBlob,
  encryptRecoveryBackup,
  sha256,
});
