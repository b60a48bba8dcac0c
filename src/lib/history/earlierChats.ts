/**
 * Conversations that stayed encrypted when their owner gave the passphrase up. Its key opens them, and each is then
 * stored as the account stores its conversations now.
 */
import type { historyApi } from "#common/api/history.ts";
import { clientFor } from "../api/clientFor.ts";
import { failureCode } from "../api/errors.ts";
import { decryptBlob, decryptLegacyBlob } from "../crypto/cipher.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { adoptVendorKeys } from "../vault/vendorKeySync.ts";
import { announceConversationsChanged } from "./changes.ts";
import { readInGroups } from "./stored.ts";
import { replaceStored } from "./upload.ts";

const call = clientFor<typeof historyApi>();

/** How many are open now. The vendor keys under the same passphrase come along, also when it has no conversation. */
export async function openEarlierChats(earlier_salt: string, earlierKey: Bytes): Promise<number> {
  const query = { encrypted: "true", earlier_salt } as const;
  const { conversations } = await call("GET /v1/sync/conversations", { query });
  let opened = 0;
  for await (const { id, blob, revision } of readInGroups(conversations.map(({ id }) => id))) {
    const record = await decryptBlob(earlierKey, blob)
      .catch(() => decryptLegacyBlob(earlierKey, blob))
      .catch(() => undefined);
    if (record === undefined) continue;
    await replaceStored({ id, revision }, record).catch((failure: unknown) => {
      // Deleted or opened elsewhere meanwhile.
      if (!["not_found", "conversation_changed"].includes(failureCode(failure) ?? "")) throw failure;
    });
    opened += 1;
  }
  await adoptVendorKeys(earlierKey);
  if (opened > 0) announceConversationsChanged();
  return opened;
}
