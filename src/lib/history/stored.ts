/** Reads a conversation back from the history: the one place that decides whether it is encrypted, and decrypts it. */

import type { historyApi } from "#common/api/history.ts";
import { readRemovedIds } from "#common/chat/mergeMessages.ts";
import { asRecord, isRecord, parseJson } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { whenPageRests } from "../api/pageRests.ts";
import { decryptBlob, decryptLegacyBlob } from "../crypto/cipher.ts";
import { getEncryptionKey, restoreEncryptionKey } from "../crypto/contentKey.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { authStore } from "../stores/auth.ts";
import { hasLocalVault } from "../vault/localVault.ts";
import { loadOrRecall, nameOfConversation } from "./keptAnswers.ts";
import type { ConversationRecord, HistoryMessage } from "./record.ts";

export interface StoredConversation {
  blob?: unknown;
  encrypted?: boolean;
  storageMode?: string;
  tool?: string;
  title?: string | null;
  updated_at?: string;
  revision?: string;
  project_id?: string | undefined;
  earlier_salt?: string;
  /** Older records keep their encryption fields, in hex, beside the blob. */
  iv?: string;
  ciphertext?: string;
  authTag?: string;
}

const call = clientFor<typeof historyApi>();

const PROBLEM_TEXTS = {
  "vault-locked": "Unlock your vault to read this conversation.",
  "vault-init": "Set up your vault to read this conversation.",
  undecryptable: "Conversation data is unavailable.",
  "earlier-passphrase":
    "It is still encrypted under an earlier passphrase. Open it in your history to enter that one.",
  unparseable: "Failed to parse conversation data.",
} as const;

/** The conversation arrived but can't be read. */
export class UnreadableConversation extends Error {
  readonly problem: keyof typeof PROBLEM_TEXTS;
  /** Of the earlier passphrase that opens it. */
  readonly earlierSalt: string | undefined;

  constructor(problem: keyof typeof PROBLEM_TEXTS, earlierSalt?: string) {
    super(PROBLEM_TEXTS[problem]);
    this.name = "UnreadableConversation";
    this.problem = problem;
    this.earlierSalt = earlierSalt;
  }
}

/** A reply that says neither counts as encrypted. */
const isEncrypted = ({ encrypted, storageMode }: StoredConversation): boolean =>
  typeof encrypted === "boolean" ? encrypted : storageMode !== "standard";

async function decryptBody(
  key: Bytes,
  { blob, iv, ciphertext, authTag }: StoredConversation,
): Promise<unknown> {
  if (typeof blob !== "string") throw new UnreadableConversation("undecryptable");
  try {
    return await decryptBlob(key, blob).catch(() =>
      decryptLegacyBlob(key, { ...(iv && { iv, ciphertext, authTag }), ...JSON.parse(blob) }),
    );
  } catch {
    throw new UnreadableConversation("undecryptable");
  }
}

/** The document inside a stored conversation, in whatever shape its writer gave it. */
export async function openConversationBody(stored: StoredConversation): Promise<unknown> {
  if (stored.earlier_salt) throw new UnreadableConversation("earlier-passphrase", stored.earlier_salt);
  if (isEncrypted(stored)) {
    // After a reload the key is still on its way from the device.
    await restoreEncryptionKey();
    const key = getEncryptionKey();
    if (key) return decryptBody(key, stored);
    if (authStore.getState().user?.encryption_mode !== "shared")
      throw new UnreadableConversation(hasLocalVault() ? "vault-locked" : "vault-init");
  }
  const body = typeof stored.blob === "string" ? parseJson(stored.blob) : stored.blob;
  if (body === undefined) throw new UnreadableConversation("unparseable");
  return body;
}

const READ_AT_ONCE = 50;

/** Reads many a few at a time: neither the service nor the browser holds a whole history. Deleted ones are left out. */
export async function* readInGroups(
  ids: readonly string[],
  /** `persist`, for who has to read them all. */
  attempt = <Reply>(send: () => Promise<Reply>) => send(),
  onRemoved: (id: string) => void = () => {},
) {
  for (let waiting = [...ids]; waiting.length > 0; ) {
    const group = waiting.splice(0, READ_AT_ONCE);
    const { conversations, removed, rest } = await attempt(() =>
      call("POST /v1/sync/conversations/read", { body: { ids: group } }),
    );
    removed.forEach(onRemoved);
    waiting = [...rest, ...waiting];
    yield* conversations;
  }
}

export const fetchStoredConversation = (id: string): Promise<StoredConversation> =>
  call("GET /v1/sync/conversation/:id", { params: { id } });

export const fetchRevision = async (id: string): Promise<string> =>
  (await call("GET /v1/sync/conversation/:id/revision", { params: { id } })).revision;

/** For a copy that this device keeps. */
export async function fetchForLater(id: string): Promise<StoredConversation> {
  await whenPageRests();
  return call("GET /v1/sync/conversation/:id", { params: { id }, isForLater: true });
}

const textOrUndefined = (value: unknown) => (typeof value === "string" && value ? value : undefined);

const toMessage = (message: Record<string, unknown>): HistoryMessage => ({
  ...message,
  role: textOrUndefined(message.role) ?? "assistant",
  content: textOrUndefined(message.content) ?? "",
});

/** For reading. What builds on the stored copy needs the service's own. */
export const fetchOrRecallConversation = (id: string): Promise<StoredConversation> =>
  loadOrRecall(nameOfConversation(id), () => fetchStoredConversation(id));

/** Loads and decrypts a conversation. Fails with an `ApiError` or an `UnreadableConversation`. */
export async function loadConversation(
  id: string,
  fetchStored = fetchStoredConversation,
): Promise<ConversationRecord & Pick<StoredConversation, "revision" | "project_id">> {
  const stored = await fetchStored(id);
  const record = asRecord(await openConversationBody(stored));
  return {
    ...record,
    revision: stored.revision,
    project_id: stored.project_id,
    tool: stored.tool || (textOrUndefined(record.tool) ?? ""),
    title: textOrUndefined(record.title) ?? (stored.title || null),
    created_at: textOrUndefined(record.created_at) ?? "",
    updated_at: textOrUndefined(record.updated_at) ?? stored.updated_at,
    messages: Array.isArray(record.messages) ? record.messages.filter(isRecord).map(toMessage) : [],
    removed: readRemovedIds(record),
  };
}
