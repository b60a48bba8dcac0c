/** Reads a conversation from history and writes it back, without losing what another tab has added meanwhile. */
import { errorText } from "#ui/index.ts";
import { nextChance } from "../../../lib/api/connection.ts";
import { failureCode, failureStatus, isRetryable, saysDeleted } from "../../../lib/api/errors.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { storableMessages } from "../../../lib/chat/outbound.ts";
import {
  ENCRYPTION_KEY_CHANGED,
  getEncryptionKey,
  restoreEncryptionKey,
} from "../../../lib/crypto/contentKey.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import {
  listOutbox,
  type OutboxEntry,
  openOutboxEntry,
  putInOutbox,
  removeFromOutbox,
} from "../../../lib/history/outbox.ts";
import { type HistoryMessage, toHistoryMessage } from "../../../lib/history/record.ts";
import {
  fetchOrRecallConversation,
  loadConversation,
  UnreadableConversation,
} from "../../../lib/history/stored.ts";
import { saveChatConversation } from "../../../lib/history/upload.ts";
import type { SessionLogEntry } from "../../../lib/inspector/sessionLog.ts";
import { randomId } from "../../../lib/randomId.ts";
import { authStore, onSignOut } from "../../../lib/stores/auth.ts";
import { type Conversation, findHeldConversation, holdConversation } from "./conversation.ts";

const RETRY_MS = 15_000;

function toChatMessage(stored: HistoryMessage): ChatMessage {
  const role = stored.role === "user" || stored.role === "system" ? stored.role : "assistant";
  return { ...toHistoryMessage(stored), role, id: randomId() };
}

/** The turns that still wait for their upload, as without a connection, stand in the conversation already. */
async function addWaitingTurns(conversationId: string, load: () => Promise<HistoryMessage[]>) {
  const entries = (await listOutbox().catch(() => [])).filter(
    (entry) => entry.conversationId === conversationId,
  );
  const waiting = await Promise.all(entries.map((entry) => openOutboxEntry(entry).catch(() => undefined)));
  const isNew = waiting.some((turns) => turns?.from === 0);
  let messages = await load().catch((failure) => (isNew ? [] : Promise.reject(failure)));
  for (const turns of waiting)
    if (turns && turns.from <= messages.length && messages.length < turns.from + turns.messages.length)
      messages = [...messages.slice(0, turns.from), ...turns.messages];
  return messages;
}

/** Fails with an `ApiError` or an `UnreadableConversation`. */
export async function readMessages(conversationId: string): Promise<ChatMessage[]> {
  await sendOutbox(conversationId);
  const messages = await addWaitingTurns(
    conversationId,
    async () => (await loadConversation(conversationId, fetchOrRecallConversation)).messages,
  );
  return messages.map((stored, index) => ({
    ...toChatMessage(stored),
    session_id: conversationId,
    ...(stored.role === "assistant" && messages[index - 1]?.role === "user" && { turn_idx: index - 1 }),
  }));
}

export const isHistoryEncrypted = (): boolean => authStore.getState().user?.encryption_mode === "private";

/** A question whose answer is still to come waits for the next save. */
function finishedTurns(conversation: Conversation): ChatMessage[] {
  const messages = storableMessages(conversation.getState().messages, isHistoryEncrypted());
  return messages.slice(0, messages.findLastIndex(({ role }) => role === "assistant") + 1);
}

type Said = Pick<HistoryMessage, "role" | "content">;

function commonStart<Message extends Said>(
  own: readonly Message[],
  stored: readonly Said[],
): readonly Message[] {
  const end = own.findIndex(
    ({ role, content }, at) => stored[at]?.role !== role || stored[at]?.content !== content,
  );
  return end < 0 ? own : own.slice(0, end);
}

type StoredMessages = Pick<Awaited<ReturnType<typeof loadConversation>>, "messages"> &
  Partial<Awaited<ReturnType<typeof loadConversation>>> & { isDeleted?: boolean };

/** Empty for a conversation that history doesn't have. */
const loadStored = (conversationId: string): Promise<StoredMessages> =>
  loadConversation(conversationId).catch((failure) =>
    failureStatus(failure) === 404
      ? { messages: [], isDeleted: saysDeleted(failure) }
      : Promise.reject(failure),
  );

/** What was deleted on another device or tab must not come back with the next save. What was said since then stays. */
function removeDeletedTurns(conversation: Conversation): void {
  const deleted = new Set(conversation.stored.map(({ id }) => id));
  conversation.setState(({ messages }) => ({
    messages: messages.filter(({ id }) => !deleted.has(id)),
    notice:
      "This conversation was deleted on another device or in another tab. What you write now begins it anew.",
  }));
  conversation.stored = [];
}

/** An upload replaces the whole conversation, so the turns of other tabs and devices join this one first. */
function mergeStoredTurns(conversation: Conversation, { messages: stored, isDeleted }: StoredMessages): void {
  if (isDeleted) {
    removeDeletedTurns(conversation);
    return;
  }
  // The second is longer after an upload that arrived while its reply did not.
  const [lastSeen, present] = [
    commonStart(conversation.stored, stored),
    commonStart(finishedTurns(conversation), stored),
  ];
  const known = present.length > lastSeen.length ? present : lastSeen;
  const added = stored.slice(known.length).map(toChatMessage);
  if (added.length === 0) return;
  const knownIds = new Set(known.map(({ id }) => id));
  conversation.setState(({ messages }) => ({
    messages: messages.toSpliced(messages.findLastIndex(({ id }) => knownIds.has(id)) + 1, 0, ...added),
  }));
  conversation.stored = [...known, ...added];
}

/** Shows what was said in the conversation on another device or tab since this one last read it. */
export async function followStoredTurns(conversation: Conversation): Promise<void> {
  if (conversation.stored.length === 0) return;
  mergeStoredTurns(conversation, await loadStored(conversation.id));
}

interface Save {
  conversation: Conversation;
  projectId: string | undefined;
  log(type: SessionLogEntry["type"], message: string): void;
}

const uploadMessages = (
  conversationId: string,
  messages: readonly (Said & { _privacy?: unknown })[],
  projectId: string | undefined,
  stored: StoredMessages | undefined,
) =>
  saveChatConversation({
    conversationId,
    title: stored?.title,
    messages,
    projectId,
    revision: stored?.revision,
    onlyEncrypted: messages.some(({ _privacy }) => _privacy === "private"),
  });

/** Another device saved or deleted it between this one's reading and its upload. */
const isOvertaken = (failure: unknown) =>
  failureCode(failure) === "conversation_changed" || saysDeleted(failure);

async function upload({ conversation, projectId }: Save): Promise<void> {
  const stored = conversation.stored.length > 0 ? await loadStored(conversation.id) : undefined;
  if (stored) mergeStoredTurns(conversation, stored);
  const messages = finishedTurns(conversation);
  if (messages.length > 0) await uploadMessages(conversation.id, messages, projectId, stored);
  conversation.stored = messages;
}

/** Tabs take turns, where the browser lets them. */
const withLock = (conversationId: string, work: () => Promise<void>) =>
  navigator.locks ? navigator.locks.request(`corvane-conversation-${conversationId}`, work) : work();

/** One entry for each conversation of this page, with its changes in their order. Every other tab has another one. */
const outboxes = new WeakMap<Conversation, { id: string; changed: Promise<void> }>();

/** With the question that waits for its answer, although it may not have left yet. */
function turnsToKeep(conversation: Conversation): ChatMessage[] {
  const { asked } = conversation;
  if (asked === null) return finishedTurns(conversation);
  const messages = conversation
    .getState()
    .messages.map((message) => (message.id === asked ? { ...message, _unsent: false } : message));
  return storableMessages(messages, isHistoryEncrypted());
}

function updateOutbox({ conversation, projectId }: Omit<Save, "log">): Promise<void> {
  const outbox = outboxes.get(conversation) ?? { id: randomId(), changed: Promise.resolve() };
  outboxes.set(conversation, outbox);
  outbox.changed = outbox.changed.then(async () => {
    const messages = turnsToKeep(conversation);
    const from = commonStart(messages, conversation.stored).length;
    const unsaved = messages.slice(from).map(toHistoryMessage);
    if (unsaved.length === 0) return removeFromOutbox(outbox.id);
    await putInOutbox(outbox.id, conversation.id, { from, messages: unsaved, projectId });
  });
  return outbox.changed;
}

/** From now on the question outlasts a reload, and a tab that the phone drops. The answer's save takes its place. */
export function keepQuestion(conversation: Conversation, id: string, projectId: string | undefined): void {
  conversation.asked = id;
  void updateOutbox({ conversation, projectId });
}

async function sendEntry(entry: OutboxEntry): Promise<void> {
  if (entry.encrypted) await restoreEncryptionKey();
  const { from, messages, projectId } = await openOutboxEntry(entry);
  const copy = await loadStored(entry.conversationId);
  const { messages: stored } = copy;
  // It is shorter when it was deleted meanwhile, and these turns have begun it anew.
  const start = stored.length < from ? 0 : from;
  // An upload may have arrived while its reply did not, also behind the turns of another device.
  const arrived = stored.reduce(
    (most, _, at) => (at < start ? most : Math.max(most, commonStart(messages, stored.slice(at)).length)),
    0,
  );
  // The same question with another answer is another turn.
  const isOtherAnswer = arrived < messages.length && messages[arrived - 1]?.role === "user";
  const missing = messages.slice(isOtherAnswer ? arrived - 1 : arrived);
  // Also where another device has deleted the conversation meanwhile: it had not seen these turns.
  if (missing.length > 0)
    await uploadMessages(entry.conversationId, [...stored, ...missing], projectId, copy);
  await removeFromOutbox(entry.id);
}

/** Uploads what an earlier visit left unsaved, of one conversation or of all. What fails waits for the next visit. */
export async function sendOutbox(onlyId?: string): Promise<void> {
  for (const entry of await listOutbox().catch(() => [])) {
    const id = entry.conversationId;
    if ((onlyId ?? id) === id && !findHeldConversation(id))
      await withLock(id, async () => {
        // The page's other reading of the outbox may have sent it while this one waited.
        if ((await listOutbox()).some((waiting) => waiting.id === entry.id)) await sendEntry(entry);
      }).catch(() => {});
  }
}

const lacksPrivateKey = () => authStore.getState().user?.encryption_mode === "private" && !getEncryptionKey();

const canPass = (failure: unknown) =>
  lacksPrivateKey() ||
  (failure instanceof UnreadableConversation ? failure.problem === "vault-locked" : isRetryable(failure));

async function uploadUntilSaved(save: Save, signedOut: AbortSignal): Promise<void> {
  for (let attempt = 1; !signedOut.aborted; attempt++) {
    try {
      await withLock(save.conversation.id, () => upload(save));
      await updateOutbox(save);
      return save.log("info", "Saved to history");
    } catch (failure) {
      if (isOvertaken(failure)) continue;
      if (attempt === 1) save.log("warn", `Not saved to history: ${errorText(failure)}`);
      if (!canPass(failure)) return;
      await nextChance(RETRY_MS, { events: [ENCRYPTION_KEY_CHANGED], signal: signedOut });
    }
  }
}

/** The newest save of each conversation that has one under way. */
const saves = new Map<Conversation, Promise<void>>();
let session = new AbortController();

onSignOut(() => {
  session.abort();
  session = new AbortController();
});

/** Saves in the background, one save after the other. Until it is done, closing the tab asks first. */
export function saveToHistory(save: Save): void {
  const { conversation } = save;
  const { signal } = session;
  conversation.asked = null;
  const [release, releaseTab] = [holdConversation(conversation), holdTab()];
  const saving: Promise<void> = Promise.all([saves.get(conversation), updateOutbox(save)])
    .then(() => uploadUntilSaved(save, signal))
    .finally(() => {
      release();
      if (saves.get(conversation) === saving) saves.delete(conversation);
      releaseTab();
    });
  saves.set(conversation, saving);
}

/** For a question that has gone back into the message box. History has it where a reload came between. */
export function forgetQuestion(conversation: Conversation, id: string, projectId: string | undefined): void {
  conversation.asked = null;
  const isStored = conversation.stored.some((message) => message.id === id);
  if (isStored && finishedTurns(conversation).length > 0)
    saveToHistory({ conversation, projectId, log: () => {} });
  else void updateOutbox({ conversation, projectId });
}
