/** Sends conversations to the account's history, encrypted first when the account keeps its key to itself. */

import type { historyApi } from "#common/api/history.ts";
import { PRIVATE_TITLE } from "#common/chat/privateTitle.ts";
import { asRecord } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { authStore } from "../stores/auth.ts";
import { currentEncryptionSalt, withCurrentEncryption } from "../vault/encryptionMode.ts";
import { encryptIfNeeded } from "../vault/useEncryption.ts";
import { announceConversationsChanged } from "./changes.ts";
import { keepAnswer, nameOfConversation } from "./keptAnswers.ts";
import { sealHead } from "./privateList.ts";
import type { ConversationRecord, HistoryMessage } from "./record.ts";

const call = clientFor<typeof historyApi>();

const TITLE_LENGTH = 100;

export interface UploadOptions {
  /** Without an id the service makes one. */
  conversationId?: string;
  privacyLevel?: "personal";
  teskProjectId?: string | undefined;
  /** Of the stored copy that this one builds on; the upload fails with 409 when there is a newer one. */
  revision?: string | undefined;
  /** Nothing may be replaced: the upload fails with 409 when there is one by now. */
  isNew?: boolean;
  /** Fails rather than upload what the service could read. */
  onlyEncrypted?: boolean | undefined;
  /** This device keeps a copy for when there is no connection. An import would fill it with thousands. */
  isOpen?: boolean;
}

/** As the service stores it. */
async function writeStored(record: ConversationRecord) {
  const { body, encrypted } = await encryptIfNeeded(record);
  return {
    tool: record.tool,
    title: encrypted ? PRIVATE_TITLE : record.title,
    storageMode: encrypted ? ("e2e" as const) : ("standard" as const),
    encrypted,
    blob: body,
  };
}

export async function uploadConversation(
  record: ConversationRecord,
  { onlyEncrypted, isOpen, ...options }: UploadOptions = {},
): Promise<void> {
  await withCurrentEncryption(async () => {
    const encryption_salt = currentEncryptionSalt();
    const stored = await writeStored(record);
    if (onlyEncrypted && !stored.encrypted) throw new Error("Private mode was switched off.");
    const { conversationId } = options;
    if (isOpen && conversationId) void keepAnswer(nameOfConversation(conversationId), stored);
    const sealed = stored.encrypted && { sealedHead: await sealHead(record) };
    return call("POST /v1/sync/upload", { body: { ...options, ...stored, ...sealed, encryption_salt } });
  });
}

/** What the service saves in one go. */
export const SAVED_TOGETHER = 10;
/** In characters. A longer conversation travels by itself. */
export const SMALL_CONVERSATION = 40_000;

export interface Arrival {
  record: ConversationRecord;
  teskProjectId?: string | undefined;
}

/** Uploads the small ones of a group, by their ids, in one request. Answers which of them were new. */
export async function uploadSmall(group: ReadonlyMap<string, Arrival>): Promise<string[]> {
  return withCurrentEncryption(async () => {
    const encryption_salt = currentEncryptionSalt();
    const written = await Promise.all(
      Array.from(group, async ([conversationId, { record, teskProjectId }]) => {
        const stored = await writeStored(record);
        return {
          conversationId,
          teskProjectId,
          ...stored,
          ...(stored.encrypted && { sealedHead: await sealHead(record) }),
        };
      }),
    );
    const conversations = written.filter(({ blob }) => blob.length <= SMALL_CONVERSATION);
    if (conversations.length === 0) return [];
    return (await call("POST /v1/sync/uploads", { body: { conversations, encryption_salt } })).ids;
  });
}

async function writeForm(record: unknown) {
  const { body: blob, encrypted } = await encryptIfNeeded(record);
  return { blob, encrypted, ...(encrypted && { sealedHead: await sealHead(asRecord(record)) }) };
}

/** Puts another form of a stored conversation in its place. Its title and project stay. */
export const replaceStored = ({ id, revision }: { id: string; revision: string }, record: unknown) =>
  withCurrentEncryption(async () => {
    const encryption_salt = currentEncryptionSalt();
    const change = { ...(await writeForm(record)), revision, encryption_salt };
    return call("PATCH /v1/sync/conversation/:id", { params: { id }, body: change });
  });

export interface Replacement {
  id: string;
  revision: string;
  record: unknown;
}

/** The same for the small ones of a group, in one request. Answers which of them are left. */
export const replaceSmall = (group: readonly Replacement[]): Promise<Replacement[]> =>
  withCurrentEncryption(async () => {
    const encryption_salt = currentEncryptionSalt();
    const written = await Promise.all(
      group.map(async ({ id, revision, record }) => ({ id, revision, ...(await writeForm(record)) })),
    );
    const changes = written.filter(({ blob }) => blob.length <= SMALL_CONVERSATION);
    if (changes.length > 0)
      await call("PATCH /v1/sync/conversations", { body: { changes, encryption_salt } });
    return group.filter(({ id }) => !changes.some((change) => change.id === id));
  });

export interface ChatSave {
  conversationId: string;
  /** What else history has of the conversation, also from the window, an import or a later version. */
  stored?: object;
  /** Of the stored copy. Without one, the first question names the conversation. */
  title?: string | null | undefined;
  /** The whole conversation, the latest turn included. */
  messages: readonly HistoryMessage[];
  removed?: string[] | undefined;
  projectId?: string | undefined;
  revision?: string | undefined;
  /** Nothing may be replaced: history had no such conversation. */
  isNew?: boolean;
  /** For a conversation in private mode: nothing is uploaded unless it can be encrypted here. */
  onlyEncrypted?: boolean;
}

const nameAfterQuestion = (messages: ChatSave["messages"]): string =>
  (messages.find(({ role }) => role === "user")?.content ?? "")
    .slice(0, TITLE_LENGTH)
    // Half of an emoji.
    .replace(/[\uD800-\uDBFF]$/, "");

interface Queue {
  last: Promise<unknown>;
  newest: ChatSave;
}
const queues = new Map<string, Queue>();

/**
 * Saves a chat after a turn. A conversation has one upload at a time, and of those that wait only the newest is sent,
 * so an earlier turn can never replace a later one. Resolves with whether this save was the one uploaded.
 */
export function saveChatConversation(save: ChatSave): Promise<boolean> {
  const { conversationId } = save;
  const userId = authStore.getState().user?.id;
  const queue = queues.get(conversationId) ?? { last: Promise.resolve(), newest: save };
  queue.newest = save;
  queues.set(conversationId, queue);

  const saved = queue.last.then(async () => {
    const { user } = authStore.getState();
    if (queue.newest !== save || user?.id !== userId) return false;
    if (save.onlyEncrypted && user?.encryption_mode !== "private") return false;
    await uploadConversation(
      {
        ...save.stored,
        tek_version: "0.1",
        tool: "dw-web",
        created_at: new Date().toISOString(),
        title: save.title || nameAfterQuestion(save.messages),
        messages: [...save.messages],
        ...(save.removed?.length && { removed: save.removed }),
      },
      {
        conversationId,
        privacyLevel: "personal",
        teskProjectId: save.projectId,
        revision: save.revision,
        ...(save.isNew && { isNew: true }),
        onlyEncrypted: save.onlyEncrypted,
        isOpen: true,
      },
    );
    announceConversationsChanged();
    return true;
  });
  const release = () => {
    if (queue.newest === save) queues.delete(conversationId);
  };
  queue.last = saved.then(release, release);
  return saved;
}
