/** Fetches a conversation that was shared encrypted, and opens it with the key that came in the link. */
import { pathSegment } from "#common/pathSegment.ts";
import { importAesKey, open } from "../../lib/crypto/cipher.ts";
import { fromUtf8, hexToBytes } from "../../lib/crypto/encoding.ts";
import { fetchShare, ShareRefused } from "./fetchShare.ts";

export interface SharedMessage {
  role?: string;
  content?: string;
}

/**
 * The title and the messages come out of the encrypted content, whereas the tool is taken from the
 * record beside it, which the service holds readable.
 */
export interface SharedConversation {
  title?: string;
  tool?: string | undefined;
  messages?: SharedMessage[];
}

const sharePath = (kind: "link" | "blob", id: string) => `/v1/social/share/${kind}/${pathSegment(id)}`;

export async function openSharedConversation(
  id: string,
  keyHex: string,
  onDecrypting: () => void,
): Promise<SharedConversation> {
  const link = await fetchShare(sharePath("link", id));
  // A body that isn't JSON counts as an empty record, so an unreadable error reply still leads to
  // "Share not found." below instead of the message about a wrong key.
  const record = (await link.json().catch(() => ({}))) as {
    iv?: string;
    authTag?: string;
    tool?: string;
    error?: unknown;
  };
  if (!link.ok) throw new ShareRefused(typeof record.error === "string" ? record.error : "Share not found.");
  onDecrypting();
  if (!record.iv || !record.authTag) throw new ShareRefused("This share has no encrypted content.");

  // Imported before the content is requested, so a key that can't be imported fails without the
  // download.
  const key = await importAesKey(hexToBytes(keyHex), "decrypt");
  const blob = await fetchShare(sharePath("blob", id));
  if (!blob.ok) throw new Error("The content could not be fetched.");
  const ciphertext = new Uint8Array(await blob.arrayBuffer());
  const authTag = hexToBytes(record.authTag);
  // The tag is stored apart from the ciphertext, but open takes both in one array with the tag at
  // the end. For 100 bytes of content and a tag of 16, the array has 116 bytes and the tag starts
  // at 100.
  const sealed = new Uint8Array(ciphertext.length + authTag.length);
  sealed.set(ciphertext);
  sealed.set(authTag, ciphertext.length);
  const plaintext = await open(key, { iv: hexToBytes(record.iv), ciphertext: sealed });
  // The tool comes after the spread on purpose of order: the record's value wins over a "tool"
  // inside the decrypted content, even when the record has none.
  return { ...JSON.parse(fromUtf8(plaintext)), tool: record.tool };
}
