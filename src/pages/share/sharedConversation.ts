/** Fetches a conversation that was shared encrypted, and opens it with the key that came in the link. */
import { pathSegment } from "#common/pathSegment.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { importAesKey, open } from "../../lib/crypto/cipher.ts";
import { fromUtf8, hexToBytes } from "../../lib/crypto/encoding.ts";

export interface SharedMessage {
  role?: string;
  content?: string;
}

export interface SharedConversation {
  title?: string;
  tool?: string | undefined;
  messages?: SharedMessage[];
}

/** A failure whose text says more than that the key didn't fit. */
export class ShareRefused extends Error {}

const shareUrl = (kind: "link" | "blob", id: string) =>
  `${resolveApiBase()}/v1/social/share/${kind}/${pathSegment(id)}`;

export async function openSharedConversation(
  id: string,
  keyHex: string,
  onDecrypting: () => void,
): Promise<SharedConversation> {
  const link = await fetch(shareUrl("link", id));
  const record = (await link.json().catch(() => ({}))) as {
    iv?: string;
    authTag?: string;
    tool?: string;
    error?: unknown;
  };
  if (!link.ok) throw new ShareRefused(typeof record.error === "string" ? record.error : "Share not found.");
  onDecrypting();
  if (!record.iv || !record.authTag) throw new ShareRefused("This share has no encrypted content.");

  const key = await importAesKey(hexToBytes(keyHex), "decrypt");
  const blob = await fetch(shareUrl("blob", id));
  if (!blob.ok) throw new Error("The content could not be fetched.");
  const ciphertext = new Uint8Array(await blob.arrayBuffer());
  const authTag = hexToBytes(record.authTag);
  const sealed = new Uint8Array(ciphertext.length + authTag.length);
  sealed.set(ciphertext);
  sealed.set(authTag, ciphertext.length);
  const plaintext = await open(key, { iv: hexToBytes(record.iv), ciphertext: sealed });
  return { ...JSON.parse(fromUtf8(plaintext)), tool: record.tool };
}
