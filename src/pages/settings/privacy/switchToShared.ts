/** Takes the account out of Private mode. The key is forgotten only when nothing lies under it any more. */
import { parseJson } from "#common/normalise.ts";
import { failureCode } from "../../../lib/api/errors.ts";
import { persist } from "../../../lib/api/persist.ts";
import { forgetEarlierKey } from "../../../lib/crypto/deviceKeyStore.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import { storeAnew } from "../../../lib/history/earlierChats.ts";
import { readInGroups } from "../../../lib/history/stored.ts";
import { type Replacement, SAVED_TOGETHER, SMALL_CONVERSATION } from "../../../lib/history/upload.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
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

const LEFT_READABLE =
  "Some of your private conversations could not be encrypted again, so Corvane can read them. Each is encrypted once you go on with it.";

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

/** `opened` gets the ids of those that the service can read from now on. */
async function decryptAll(
  report: (progress: Progress) => void,
  opened: Set<string>,
  signal: AbortSignal | undefined,
): Promise<void> {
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
    signal?.throwIfAborted();
    const plain = await forEach(group.splice(0), decryptConversation);
    for (const { id } of plain) opened.add(id);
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

/**
 * For a switch that does not take place: its user goes on believing that nobody else can read them.
 * Answers whether that is so.
 */
async function encryptAgain(ids: readonly string[]): Promise<boolean> {
  let isDone = true;
  const group: Replacement[] = [];
  const storeGroup = () =>
    storeAnew(group.splice(0)).catch(() => {
      isDone = false;
    });
  for await (const { id, revision, blob, encrypted } of readInGroups(ids, persist)) {
    if (!encrypted) group.push({ id, revision, record: parseJson(blob) ?? blob });
    if (group.length === SAVED_TOGETHER) await storeGroup();
  }
  if (group.length > 0) await storeGroup();
  return isDone;
}

/**
 * `sharedKey` is the content key of Shared mode, for an account with vendor keys or another secret. The signal stops the
 * switch until the mode has changed.
 */
export async function switchToShared(
  sharedKey: VaultKey | undefined,
  report: (progress: Progress) => void,
  signal?: AbortSignal,
) {
  const salt = currentEncryptionSalt();
  const opened = new Set<string>();
  const releaseTab = holdTab();
  try {
    for (let switched = false; !switched; ) {
      await decryptAll(report, opened, signal);
      const request = {
        require_all_decrypted: true,
        ...(sharedKey ? await rewrapStoredSecrets(sharedKey.encKey) : { vendor_keys: {} }),
      };
      signal?.throwIfAborted();
      try {
        await switchEncryptionMode(null, sharedKey?.encKey ?? null, () => disableEncryption(request));
        switched = true;
      } catch (failure) {
        // Another tab or device has saved meanwhile.
        if (failureCode(failure) !== "encrypted_conversations_remain") throw failure;
      }
    }
  } catch (failure) {
    // What can't be stored now either stays readable, as on a full disk.
    if (!(await encryptAgain([...opened]).catch(() => false))) notifyToast(LEFT_READABLE);
    throw failure;
  } finally {
    releaseTab();
  }
  if (salt) await forgetEarlierKey(salt);
  if (!sharedKey?.secret) return;
  await Promise.allSettled([
    saveLocalVault(sharedKey.secret, sharedKey.encKey, sharedKey.salt),
    syncVendorKeysFromServer(),
  ]);
}
