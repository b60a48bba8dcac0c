/** The end-to-end encrypted conversations of an account's own export, which only the passphrase of that time opens. */
import type { ImportedConversation, Item } from "#common/imports/conversation.ts";
import { listEncrypted, parseCorvaneExport } from "#common/imports/corvane.ts";
import { asRecord } from "#common/normalise.ts";
import { decryptBlob, decryptLegacyBlob } from "../../../lib/crypto/cipher.ts";
import type { Bytes } from "../../../lib/crypto/encoding.ts";

/**
 * Groups an export's encrypted items by the salt of their passphrase, so that one key can be tried
 * on a whole group. What a key opens is rebuilt as plain items and goes through the export's usual
 * parser. The rest comes back as a group with the same salt, ready for another key.
 */
export interface SealedConversations {
  /** Of their passphrase. Empty where the export doesn't tell. */
  readonly salt: string;
  readonly items: readonly Item[];
}

export function listSealed(data: unknown): SealedConversations[] {
  const { encryption_salt } = asRecord(asRecord(data).account);
  const bySalt = new Map<string, Item[]>();
  for (const item of listEncrypted(data)) {
    // An item's own salt goes before that of the account, so one export can give several groups.
    const salt = String(item.earlier_salt ?? encryption_salt ?? "");
    const known = bySalt.get(salt);
    if (known) known.push(item);
    else bySalt.set(salt, [item]);
  }
  return Array.from(bySalt, ([salt, items]) => ({ salt, items }));
}

/** What the key opens of them, and the others. */
export async function openSealed(
  { salt, items }: SealedConversations,
  key: Bytes,
): Promise<{ opened: ImportedConversation[]; left: SealedConversations }> {
  const [opened, left]: [Item[], Item[]] = [[], []];
  for (const item of items) {
    const blob = String(item.blob);
    // A failure of both ciphers becomes undefined instead of an exception, so one unreadable item
    // doesn't lose the others.
    const record = await decryptBlob(key, blob)
      .catch(() => decryptLegacyBlob(key, blob))
      .catch(() => undefined);
    if (record === undefined) {
      left.push(item);
      continue;
    }
    const { title, updated_at } = asRecord(record);
    // The decrypted fields must follow the spread to replace those of the sealed item.
    opened.push({
      ...item,
      title,
      updated_at: updated_at ?? item.updated_at,
      encrypted: false,
      blob: JSON.stringify(record),
    });
  }
  return { opened: parseCorvaneExport(opened), left: { salt, items: left } };
}
