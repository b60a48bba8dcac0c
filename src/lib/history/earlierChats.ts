/**
 * Conversations that stayed encrypted when their owner gave the passphrase up. Its key opens them, and each is then
 * stored as the account stores its conversations now.
 */
import type { historyApi } from "#common/api/history.ts";
import { clientFor } from "../api/clientFor.ts";
import { failureCode } from "../api/errors.ts";
import { persist } from "../api/persist.ts";
import { decryptBlob, decryptLegacyBlob } from "../crypto/cipher.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { adoptPrivateProfile } from "../privateProfile/api.ts";
import { followEncryptionMode } from "../vault/encryptionMode.ts";
import { adoptVendorKeys } from "../vault/vendorKeySync.ts";
import { announceConversationsChanged } from "./changes.ts";
import { readInGroups } from "./stored.ts";
import { type Replacement, replaceSmall, replaceStored, SAVED_TOGETHER } from "./upload.ts";

const call = clientFor<typeof historyApi>();

/** A key that opens none of so many is not theirs, and the others need not be fetched. */
const ENOUGH_TO_TELL = 50;

/** Stores them as the account stores its conversations now. */
export async function storeAnew(group: readonly Replacement[]): Promise<void> {
  for (const one of await persist(() => replaceSmall(group)))
    await persist(() => replaceStored(one, one.record)).catch((failure: unknown) => {
      // Deleted or opened elsewhere meanwhile.
      if (!["not_found", "conversation_changed"].includes(failureCode(failure) ?? "")) throw failure;
    });
}

/**
 * How many are open now. The vendor keys and the profile under the same passphrase come along, also when it has no
 * conversation. They come first: without the keys no other device can ask anything meanwhile.
 * Once the signal is aborted, the other conversations stay as they are.
 */
export async function openEarlierChats(
  earlier_salt: string,
  earlierKey: Bytes,
  report: (progress: { done: number; total: number }) => void = () => {},
  signal?: AbortSignal,
): Promise<number> {
  await followEncryptionMode();
  await adoptVendorKeys(earlierKey);
  await adoptPrivateProfile(earlierKey).catch(() => {});
  const query = { encrypted: "true", earlier_salt } as const;
  const { conversations } = await call("GET /v1/sync/conversations", { query });
  let [opened, failed] = [0, 0];
  const group: Replacement[] = [];
  const storeGroup = async () => {
    await storeAnew(group);
    opened += group.splice(0).length;
    if (opened > 0) report({ done: opened + failed, total: conversations.length });
  };
  for await (const { id, blob, revision } of readInGroups(
    conversations.map(({ id }) => id),
    persist,
  )) {
    if (signal?.aborted) break;
    const record = await decryptBlob(earlierKey, blob)
      .catch(() => decryptLegacyBlob(earlierKey, blob))
      .catch(() => undefined);
    if (record !== undefined) group.push({ id, revision, record });
    else if (++failed >= ENOUGH_TO_TELL && opened + group.length === 0) break;
    if (group.length === SAVED_TOGETHER) await storeGroup();
  }
  if (group.length > 0 && !signal?.aborted) await storeGroup();
  if (opened > 0) announceConversationsChanged();
  return opened;
}
