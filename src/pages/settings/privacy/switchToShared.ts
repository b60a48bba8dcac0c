/** Takes the account out of Private mode. The key is forgotten only when nothing lies under it any more. */
import { failureCode } from "../../../lib/api/errors.ts";
import { persist } from "../../../lib/api/persist.ts";
import { forgetEarlierKey } from "../../../lib/crypto/deviceKeyStore.ts";
import { readInGroups } from "../../../lib/history/stored.ts";
import { SAVED_TOGETHER, SMALL_CONVERSATION } from "../../../lib/history/upload.ts";
import { currentEncryptionSalt, switchEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { saveLocalVault } from "../../../lib/vault/localVault.ts";
import { rewrapStoredSecrets } from "../../../lib/vault/storedSecrets.ts";
import { decryptIfNeeded } from "../../../lib/vault/useEncryption.ts";
import type { VaultKey } from "../../../lib/vault/VaultInitModal.tsx";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import {
  type ConversationText,
  disableEncryption,
  listEncryptedIds,
  storeDecrypted,
  storeDecryptedTogether,
} from "../api.ts";

export interface Progress {
  done: number;
  total: number;
}

/** A conversation that was deleted or saved anew since it was listed is left alone; the next round lists it anew. */
const OVERTAKEN = ["not_found", "conversation_changed"];

async function decryptConversation({ id, revision, blob }: ConversationText): Promise<ConversationText> {
  const plain = await decryptIfNeeded({ body: blob, encrypted: true });
  return { id, revision, blob: typeof plain === "string" ? plain : JSON.stringify(plain) };
}

const storeOne = (plain: ConversationText) =>
  persist(() => storeDecrypted(plain)).catch((failure) => {
    if (!OVERTAKEN.includes(failureCode(failure) ?? "")) throw failure;
  });

/** Answers which small ones are stored, or overtaken. The others go one by one, and tell what is wrong. */
async function storeSmall(group: readonly ConversationText[]): Promise<ReadonlySet<ConversationText>> {
  const small = group.filter(({ blob }) => blob.length <= SMALL_CONVERSATION);
  if (small.length === 0) return new Set();
  return persist(() => storeDecryptedTogether(small)).then(
    () => new Set(small),
    () => new Set(),
  );
}

async function decryptAll(report: (progress: Progress) => void): Promise<void> {
  const ids = await listEncryptedIds();
  const total = ids.length;
  report({ done: 0, total });
  let done = 0;
  /** Whatever fails, the user learns at which conversation. */
  const forEach = <One, Result>(group: readonly One[], work: (one: One) => Promise<Result>) => {
    const first = done + 1;
    return Promise.all(
      group.map((one, at) =>
        work(one).catch((cause: unknown) => {
          const failed = `Failed to migrate conversation ${first + at} of ${total}.`;
          throw new Error(`${failed} Staying in Private mode.`, { cause });
        }),
      ),
    );
  };
  const group: ConversationText[] = [];
  const decryptGroup = async () => {
    const plain = await forEach(group.splice(0), decryptConversation);
    const stored = await storeSmall(plain);
    await forEach(plain, async (one) => {
      if (!stored.has(one)) await storeOne(one);
    });
    done += plain.length;
    report({ done, total });
  };
  for await (const conversation of readInGroups(ids, persist))
    if (group.push(conversation) === SAVED_TOGETHER) await decryptGroup();
  await decryptGroup();
}

/** `sharedKey` is the content key of Shared mode, for an account with vendor keys or another secret. */
export async function switchToShared(sharedKey: VaultKey | undefined, report: (progress: Progress) => void) {
  const salt = currentEncryptionSalt();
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
  if (salt) await forgetEarlierKey(salt);
  if (!sharedKey?.secret) return;
  await Promise.allSettled([
    saveLocalVault(sharedKey.secret, sharedKey.encKey, sharedKey.salt),
    syncVendorKeysFromServer(),
  ]);
}
