/** Switches the account to Private mode. Up to the request nothing has changed; after it nothing can be lost. */
import { deriveSignInKeys } from "../../../lib/crypto/accountKeys.ts";
import { toBase64 } from "../../../lib/crypto/encoding.ts";
import { switchEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { createKeyCheck } from "../../../lib/vault/keyChecks.ts";
import { saveLocalVault } from "../../../lib/vault/localVault.ts";
import { generateRecoveryCodes, wrapForRecovery } from "../../../lib/vault/recoveryCodes.ts";
import { rewrapStoredSecrets } from "../../../lib/vault/storedSecrets.ts";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import { enableEncryption } from "../api.ts";

export interface EnabledPrivateMode {
  codes: string[];
  /** False when the browser refused to store the vault: it then asks for the passphrase as a new browser would. */
  vaultSaved: boolean;
}

export async function enablePrivateMode(typed: string): Promise<EnabledPrivateMode> {
  // Another device's keyboard may write its accents in another form.
  const passphrase = typed.normalize("NFC");
  const { encKey, salt } = await deriveSignInKeys(passphrase);
  const codes = generateRecoveryCodes();
  const request = {
    encryption_salt: toBase64(salt),
    ...(await wrapForRecovery(codes, encKey, salt)),
    key_check: await createKeyCheck(encKey),
    ...(await rewrapStoredSecrets(encKey)),
  };
  await switchEncryptionMode(request.encryption_salt, encKey, () => enableEncryption(request));
  const [vault] = await Promise.allSettled([
    saveLocalVault(passphrase, encKey, salt),
    syncVendorKeysFromServer(),
  ]);
  return { codes, vaultSaved: vault.status === "fulfilled" };
}
