/** Takes the account out of Private mode. The key is forgotten only when nothing lies under it any more. */
import { failureCode } from "../../../lib/api/errors.ts";
import { persist } from "../../../lib/api/persist.ts";
import { readInGroups } from "../../../lib/history/stored.ts";
import { switchEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { saveLocalVault } from "../../../lib/vault/localVault.ts";
import { rewrapStoredSecrets } from "../../../lib/vault/storedSecrets.ts";
import { decryptIfNeeded } from "../../../lib/vault/useEncryption.ts";
import type { VaultKey } from "../../../lib/vault/VaultInitModal.tsx";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import { disableEncryption, listEncryptedIds, storeDecrypted } from "../api.ts";

export interface Progress {
  done: number;
  total: number;
}

/** A conversation that was deleted or saved anew since it was listed is left alone; the next round lists it anew. */
const OVERTAKEN = ["not_found", "conversation_changed"];

/** As many as an import uploads. */
const STORED_AT_ONCE = 10;

interface Encrypted {
  id: string;
  blob: string;
  revision: string;
}

async function decryptConversation(conversation: Encrypted): Promise<void> {
  const plain = await decryptIfNeeded({ body: conversation.blob, encrypted: true });
  const blob = typeof plain === "string" ? plain : JSON.stringify(plain);
  await persist(() => storeDecrypted(conversation, blob)).catch((failure) => {
    if (!OVERTAKEN.includes(failureCode(failure) ?? "")) throw failure;
  });
}

async function decryptAll(report: (progress: Progress) => void): Promise<void> {
  const ids = await listEncryptedIds();
  const total = ids.length;
  report({ done: 0, total });
  let done = 0;
  const decrypt = async (conversation: Encrypted, place: number) => {
    await decryptConversation(conversation).catch((cause: unknown) => {
      throw new Error(`Failed to migrate conversation ${place} of ${total}. Staying in Private mode.`, {
        cause,
      });
    });
    report({ done: ++done, total });
  };
  const group: Encrypted[] = [];
  const decryptGroup = () => {
    const first = done + 1;
    return Promise.all(group.splice(0).map((conversation, at) => decrypt(conversation, first + at)));
  };
  for await (const conversation of readInGroups(ids, persist))
    if (group.push(conversation) === STORED_AT_ONCE) await decryptGroup();
  await decryptGroup();
}

/** `sharedKey` is the content key of Shared mode, for an account with vendor keys or another secret. */
export async function switchToShared(sharedKey: VaultKey | undefined, report: (progress: Progress) => void) {
  for (let switched = false; !switched; ) {
    await decryptAll(report);
    const request = {
      require_all_decrypted: true,
      ...(sharedKey ? await rewrapStoredSecrets(sharedKey.encKey) : { vendor_keys: {} }),
    };
    try {
      await switchEncryptionMode(null, sharedKey?.encKey ?? null, () => disableEncryption(request));
      switched = true;
    } catch (failure) {
      // Another tab or device has saved meanwhile.
      if (failureCode(failure) !== "encrypted_conversations_remain") throw failure;
    }
  }
  if (!sharedKey?.secret) return;
  await Promise.allSettled([
    saveLocalVault(sharedKey.secret, sharedKey.encKey, sharedKey.salt),
    syncVendorKeysFromServer(),
  ]);
}
