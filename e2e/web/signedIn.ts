/** Runs in a page of the service: leaves in the browser what a sign-in with a password leaves there. */
import { storeDeviceWrappedKey, writeDeviceAccount } from "#src/lib/crypto/deviceKeyStore.ts";
import { hexToBytes } from "#src/lib/crypto/encoding.ts";
import { placeVault, saveVaultEmail } from "#src/lib/vault/localVault.ts";

export interface SignedIn {
  id: string;
  email: string;
  /** The content key, in hex. */
  contentKey: string;
  vault: string;
}

async function keepSignedIn({ id, email, contentKey, vault }: SignedIn): Promise<void> {
  await writeDeviceAccount(id);
  await storeDeviceWrappedKey(hexToBytes(contentKey));
  placeVault(vault);
  saveVaultEmail(email);
}

Object.assign(globalThis, { keepSignedIn });
