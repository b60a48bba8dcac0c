/** Reads a conversation from history and writes it back, without losing what other tabs and devices have added. */
import { findLastAsked } from "#common/chat/lastAsked.ts";
import {
  addToHistory,
  mergeMessages,
  nameUnstored,
  storedIdOf,
  turnsOf,
} from "#common/chat/mergeMessages.ts";
import { errorText } from "#ui/index.ts";
import { nextChance } from "../../../lib/api/connection.ts";
import {
  failureCode,
  failureStatus,
  isConnectionFailure,
  isRetryable,
  saysDeleted,
} from "../../../lib/api/errors.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { storableMessages } from "../../../lib/chat/outbound.ts";
import {
  ENCRYPTION_KEY_CHANGED,
  getEncryptionKey,
  restoreEncryptionKey,
} from "../../../lib/crypto/contentKey.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import {
  type AnswerSoFar,
  listOutbox,
  type OutboxEntry,
  openOutboxEntry,
  putInOutbox,
  removeFromOutbox,
  type UnsavedTurns,
} from "../../../lib/history/outbox.ts";
import { type HistoryMessage, LATER_FIELDS, toHistoryMessage } from "../../../lib/history/record.ts";
import {
  fetchOrRecallConversation,
  fetchRevision,
  loadConversation,
  UnreadableConversation,
} from "../../../lib/history/stored.ts";
import type { SessionLogEntry } from "../../../lib/inspector/sessionLog.ts";
import { randomId } from "../../../lib/randomId.ts";
import { authStore, isHistoryEncrypted, onSignOut } from "../../../lib/stores/auth.ts";
import { currentEncryptionSalt, followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import {
  asBrokenOff,
  canKeepAnswers,
  holdAnswer,
  isStillComing,
  withCost,
  withoutAnswer,
} from "./answerSoFar.ts";
import { type Conversation, changeSettings, findHeldConversation, holdConversation } from "./conversation.ts";
import { toHistory } from "./forHistory.ts";
import { loadCopy, NOTHING_STORED, type StoredCopy, uploadTurns } from "./storedCopy.ts";

const RETRY_MS = 15_000;

const UNDER_EARLIER_PASSPHRASE =
  "What you add here is not saved yet: this conversation is still encrypted under an earlier passphrase. Open it in your history to enter that one.";
const WITHOUT_ROOM =
  "What you add here is not saved yet: the service's disk is full. This browser keeps it until there is room.";

function toChatMessage(stored: HistoryMessage): ChatMessage {
  const role = stored.role === "user" || stored.role === "system" ? stored.role : "assistant";
  return { ...toHistoryMessage(stored), role, id: storedIdOf(stored) ?? nameUnstored(randomId()) };
}

async function readWaitingTurns(entry: OutboxEntry): Promise<UnsavedTurns> {
  const turns = await openOutboxEntry(entry);
  return (await isStillComing(turns)) ? withoutAnswer(turns) : turns;
}

/** The turns that still wait for their upload, as without a connection, stand in the conversation already. */
async function addWaitingTurns(conversationId: string, load: () => Promise<StoredCopy>): Promise<StoredCopy> {
  const entries = (await listOutbox().catch(() => [])).filter(
    (entry) => entry.conversationId === conversationId,
  );
  const opened = await Promise.all(entries.map((entry) => readWaitingTurns(entry).catch(() => undefined)));
  const waiting = opened.filter((turns) => turns !== undefined);
  const isNew = waiting.some(({ from }) => from === 0);
  const copy = await load().catch((failure) => (isNew ? NOTHING_STORED : Promise.reject(failure)));
  return waiting.reduce(
    (all, { messages, ...turns }) => addToHistory(all, { own: messages, ...turns }),
    copy,
  );
}

/** Fails with an `ApiError` or an `UnreadableConversation`. */
export async function readMessages(
  conversationId: string,
): Promise<{ messages: ChatMessage[]; projectId: string | undefined }> {
  await sendOutbox(conversationId);
  let projectId: string | undefined;
  const { messages } = await addWaitingTurns(conversationId, async () => {
    const stored = await loadConversation(conversationId, fetchOrRecallConversation);
    projectId = stored.project_id;
    return stored;
  });
  const read = messages.map((stored, index) => ({
    ...toChatMessage(stored),
    session_id: conversationId,
    ...(stored.role === "assistant" && messages[index - 1]?.role === "user" && { turn_idx: index - 1 }),
  }));
  return { messages: read, projectId };
}

/** A question whose answer is still to come waits for the next save. */
function finishedTurns(conversation: Conversation): ChatMessage[] {
  const messages = storableMessages(conversation.getState().messages, isHistoryEncrypted());
  return messages.slice(0, messages.findLastIndex(({ role }) => role === "assistant") + 1);
}

/** What was deleted on another device or tab must not come back with the next save. What was said since then stays. */
function removeDeletedTurns(conversation: Conversation): void {
  const { storedIds, unconfirmedIds } = conversation;
  const deletedIds = storedIds.size > 0 ? storedIds : unconfirmedIds;
  conversation.setState(({ messages }) => ({
    messages: messages.filter(({ id }) => !deletedIds?.has(id)),
    notice:
      "This conversation was deleted on another device or in another tab. What you write now begins it anew.",
  }));
  conversation.storedIds = new Set();
  conversation.unconfirmedIds = undefined;
  conversation.isAnew = true;
}

/** An answer is checked or rewritten, and one of several chosen, after it was first stored. Another tab or device may have done so. */
function withLaterFields(own: ChatMessage, stored: HistoryMessage | undefined): ChatMessage {
  const later = stored && toChatMessage(stored);
  // Only the page that has got an answer can rewrite it. What any other one shows is an earlier version.
  const isRewritten = !own.message_id && later?._rewritten !== own._rewritten;
  const news = LATER_FIELDS.filter(
    (name) => later?.[name] && (!own[name] || (name === "_rewritten" && isRewritten)),
  );
  if (!later || news.length === 0) return own;
  const hasCost = news.some((name) => name !== "continued_with");
  return {
    ...own,
    ...Object.fromEntries(news.map((name) => [name, later[name]])),
    ...(hasCost && { usage: later.usage }),
  };
}

const staysHere = (messages: readonly (ChatMessage | HistoryMessage)[]): boolean =>
  findLastAsked(messages)?.vendor === "ollama";

/** For a question that was asked before its tab knew what a model on this computer was told: that stays here. */
const asAside = (question: ChatMessage): ChatMessage => ({
  ...question,
  repeats: question.repeats ?? question.id,
});

/** Shows what other tabs and devices have added, and no longer what they have taken out. */
function takeCopy(
  conversation: Conversation,
  { messages: stored, removed: removedIds, isDeleted }: StoredCopy,
): void {
  if (isDeleted) {
    removeDeletedTurns(conversation);
    return;
  }
  const { messages: own, phase, settings } = conversation.getState();
  const isAsked = phase === "loading" || phase === "streaming";
  // Without the question that is being answered, its answer would have no place.
  const underWay = isAsked ? own.findLast(({ role }) => role === "user")?.id : undefined;
  const goneIds = removedIds?.filter((id) => id !== underWay);
  const merged = mergeMessages({ own, stored, removed: conversation.removed, removedIds: goneIds });
  const news = merged.flatMap(({ own, stored }) => (own ? [] : stored));
  const known = merged.flatMap(({ own, stored }) => (own && stored ? own : []));
  // A model on this computer has taken it over elsewhere. The vendor that was picked here before must not get that part.
  const isTakenOver = staysHere(news) && !staysHere(known);
  if (isTakenOver && vendorOfPin(settings.model) !== "ollama")
    changeSettings(conversation, { model: null, modelOptions: {} });
  const messages = merged.map((entry) => {
    // By its conversation's id, a public link to the answer ends with the conversation.
    if (!entry.own) return { ...toChatMessage(entry.stored), session_id: conversation.id };
    const isAside = isTakenOver && !entry.stored && entry.own.role === "user";
    return isAside ? asAside(entry.own) : withLaterFields(entry.own, entry.stored);
  });
  conversation.storedIds = new Set(messages.flatMap(({ id }, at) => (merged[at]?.stored ? id : [])));
  if (messages.length !== own.length || messages.some((message, at) => message !== own[at]))
    conversation.setState({ messages });
}

/** The revision that each conversation of this page has last followed. */
const followed = new WeakMap<Conversation, string | undefined>();

/**
 * Shows what was said in the conversation on another device or tab since this one last read it. While somebody writes, this
 * is done every few seconds, and a chat of months has megabytes: it is loaded only where it was saved anew.
 */
export async function followStoredTurns(conversation: Conversation): Promise<void> {
  if (conversation.storedIds.size === 0) return;
  const known = followed.get(conversation);
  // Why it can't be asked for, such as a deletion, the whole copy tells.
  if (known && known === (await fetchRevision(conversation.id).catch(() => undefined))) return;
  const copy = await loadCopy(conversation.id);
  takeCopy(conversation, copy);
  followed.set(conversation, copy.revision);
}

interface Save {
  conversation: Conversation;
  log(type: SessionLogEntry["type"], message: string): void;
}

/** Another device saved or deleted it between this one's reading and its upload. */
const isOvertaken = (failure: unknown) =>
  failureCode(failure) === "conversation_changed" || saysDeleted(failure);

/** An upload may have arrived while its reply did not, and other devices may have gone on from there. */
async function upload({ conversation }: Save, isRepeated: boolean): Promise<void> {
  const isStored = conversation.storedIds.size > 0 || isRepeated;
  const copy = isStored ? await loadCopy(conversation.id) : NOTHING_STORED;
  if (isStored) takeCopy(conversation, copy);
  const [finished, { removed }] = [finishedTurns(conversation), conversation];
  await uploadTurns(conversation.id, copy, {
    messages: toHistory(conversation, finished),
    removed: toHistory(conversation, removed),
    projectId: conversation.projectId,
  }).catch((failure) => {
    if (isConnectionFailure(failure) && !conversation.isAnew)
      conversation.unconfirmedIds = new Set(finished.map(({ id }) => id));
    throw failure;
  });
  conversation.storedIds = new Set([...conversation.storedIds, ...finished.map(({ id }) => id)]);
  conversation.removed = conversation.removed.filter((message) => !removed.includes(message));
  if (conversation.projectId) conversation.setState({ home: conversation.projectId });
}

/** Tabs take turns, where the browser lets them. */
const withLock = (conversationId: string, work: () => Promise<void>) =>
  navigator.locks ? navigator.locks.request(`corvane-conversation-${conversationId}`, work) : work();

/** One entry for each conversation of this page, with its changes in their order. Every other tab has another one. */
const outboxes = new WeakMap<Conversation, { id: string; changed: Promise<void> }>();

/** With the question that waits for its answer, although it may not have left yet, and what has come of the answer. */
function turnsToKeep(conversation: Conversation): ChatMessage[] {
  const { asked, answering } = conversation;
  if (asked === null) return finishedTurns(conversation);
  const messages = conversation.getState().messages.map((message) => {
    if (message.id === asked) return { ...message, _unsent: false };
    return message._streaming && message.id === answering?.id ? asBrokenOff(message) : message;
  });
  return storableMessages(messages, isHistoryEncrypted());
}

/** What history lacks, from the first turn of which it lacks something. */
function unsavedTurns(conversation: Conversation): Omit<UnsavedTurns, "projectId"> | undefined {
  const { storedIds, removed } = conversation;
  const messages = turnsToKeep(conversation);
  const first = messages.findIndex(({ id }) => !storedIds.has(id));
  const taken = removed.filter(({ id }) => storedIds.has(id));
  if (first < 0 && taken.length === 0) return undefined;
  const from =
    first < 0
      ? messages.length
      : Math.max(
          0,
          messages.findLastIndex(({ role }, at) => at <= first && role === "user"),
        );
  const { answering, unconfirmedIds } = conversation;
  return {
    from,
    messages: toHistory(conversation, messages.slice(from)),
    removed: toHistory(conversation, taken),
    ...(unconfirmedIds && { unconfirmedIds: [...unconfirmedIds] }),
    ...(answering && { answering: { id: answering.id, turnId: answering.turnId } }),
  };
}

function updateOutbox(conversation: Conversation): Promise<void> {
  const outbox = outboxes.get(conversation) ?? { id: randomId(), changed: Promise.resolve() };
  outboxes.set(conversation, outbox);
  outbox.changed = outbox.changed.then(() => {
    const unsaved = unsavedTurns(conversation);
    const { isAnew, projectId } = conversation;
    return unsaved
      ? putInOutbox(outbox.id, conversation.id, { ...unsaved, projectId, ...(isAnew && { isAnew }) })
      : removeFromOutbox(outbox.id);
  });
  return outbox.changed;
}

/** The answer has ended, whichever way: what is kept from now on is as the page shows it. */
function endAnswer(conversation: Conversation, asked: string | null): (() => void) | undefined {
  const { answering } = conversation;
  conversation.asked = asked;
  conversation.answering = null;
  return answering?.release;
}

/** An earlier answer may be saved again meanwhile, with what its check has found. */
function isStillAsked({ asked, storedIds, getState }: Conversation): boolean {
  const [question, ...answers] = turnsOf(getState().messages).find(([first]) => first?.id === asked) ?? [];
  // One that history has already is an earlier answer, which broke off.
  return question !== undefined && answers.every(({ id, _streaming }) => _streaming || storedIds.has(id));
}

/** From now on the question outlasts a reload, and a tab that the phone drops. The answer's save takes its place. */
export function keepQuestion(conversation: Conversation, id: string, projectId: string | undefined): void {
  conversation.projectId = projectId;
  const release = endAnswer(conversation, id);
  void updateOutbox(conversation).then(release);
}

/** The same for what has come of its answer. */
export function keepAnswer(conversation: Conversation, answer: AnswerSoFar): void {
  if (conversation.asked === null || !canKeepAnswers()) return;
  conversation.answering ??= { ...answer, release: holdAnswer(answer) };
  void updateOutbox(conversation);
}

/**
 * Also where another device has deleted the conversation meanwhile: it had not seen these turns. Only where they begin it,
 * history had them from here, although the upload's answer was lost, and they were deleted with it.
 */
async function sendEntry(entry: OutboxEntry): Promise<void> {
  if (entry.encrypted) await restoreEncryptionKey();
  const kept = await openOutboxEntry(entry);
  if (await isStillComing(kept)) return;
  const { isAnew, answering: _, unconfirmedIds, ...turns } = await withCost(kept);
  const copy = await loadCopy(entry.conversationId);
  const isDeleted = copy.isDeleted && turns.from === 0 && !isAnew;
  // What was said after that upload was never in history, and begins the conversation anew.
  const isLeft = ({ id }: HistoryMessage) => unconfirmedIds !== undefined && !unconfirmedIds.includes(id);
  const messages = isDeleted ? turns.messages.filter(isLeft) : turns.messages;
  // Encryption was switched off meanwhile: what was said in private stays on this device until it is on again.
  const isHeld = ({ _privacy }: HistoryMessage) => _privacy === "private" && !isHistoryEncrypted();
  const held = messages.filter(isHeld);
  if (held.length > 0 && held.length === messages.length) return;
  if (!isDeleted || messages.length > 0)
    await uploadTurns(entry.conversationId, copy, {
      ...turns,
      messages: messages.filter((message) => !isHeld(message)),
    });
  if (held.length > 0) await putInOutbox(entry.id, entry.conversationId, { ...turns, messages: held });
  else await removeFromOutbox(entry.id);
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

const lacksPrivateKey = () => isHistoryEncrypted() && !getEncryptionKey();

const canPass = (failure: unknown) =>
  lacksPrivateKey() ||
  (failure instanceof UnreadableConversation
    ? ["vault-locked", "earlier-passphrase"].includes(failure.problem)
    : isRetryable(failure));

/** Another device may have given the account a new passphrase since this page last looked. */
async function hasNewPassphrase(failure: unknown): Promise<boolean> {
  if (!(failure instanceof UnreadableConversation)) return false;
  const salt = currentEncryptionSalt();
  await followEncryptionMode();
  return currentEncryptionSalt() !== salt;
}

/** What the page says while a save goes on trying. */
function noticeOf(failure: unknown): string | undefined {
  if (failureStatus(failure) === 507) return WITHOUT_ROOM;
  const isEarlier = failure instanceof UnreadableConversation && failure.problem === "earlier-passphrase";
  return isEarlier ? UNDER_EARLIER_PASSPHRASE : undefined;
}

async function uploadUntilSaved(save: Save, signedOut: AbortSignal): Promise<void> {
  for (let attempt = 1; !signedOut.aborted; attempt++) {
    try {
      await withLock(save.conversation.id, () => upload(save, attempt > 1));
      await updateOutbox(save.conversation);
      save.conversation.setState(({ notice }) => ({
        notice: notice === UNDER_EARLIER_PASSPHRASE || notice === WITHOUT_ROOM ? null : notice,
      }));
      return save.log("info", "Saved to history");
    } catch (failure) {
      if (isOvertaken(failure) || (await hasNewPassphrase(failure))) continue;
      if (attempt === 1) save.log("warn", `Not saved to history: ${errorText(failure)}`);
      if (!canPass(failure)) return;
      const notice = noticeOf(failure);
      if (notice) save.conversation.setState({ notice });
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
  const endedAnswer = isStillAsked(conversation) ? undefined : endAnswer(conversation, null);
  // What a sign-out cuts off, or a check that ends after it, must not reach the next account.
  if (conversation.accountId && conversation.accountId !== authStore.getState().user?.id)
    return void endedAnswer?.();
  const [release, releaseTab] = [holdConversation(conversation), holdTab()];
  const kept = updateOutbox(conversation).then(endedAnswer);
  const saving: Promise<void> = Promise.all([saves.get(conversation), kept])
    .then(() => uploadUntilSaved(save, signal))
    .finally(() => {
      release();
      if (saves.get(conversation) === saving) saves.delete(conversation);
      releaseTab();
    });
  saves.set(conversation, saving);
}

/** For a message that is in history already. A new one is saved with its turn. */
export function saveChange(conversation: Conversation, id: string): void {
  if (conversation.storedIds.has(id)) saveToHistory({ conversation, log: () => {} });
}

/** For a question that has gone back into the message box. History has it where a reload came between. */
export function forgetQuestion(conversation: Conversation, id: string): void {
  if (conversation.storedIds.has(id) && finishedTurns(conversation).length > 0)
    saveToHistory({ conversation, log: () => {} });
  else {
    const release = endAnswer(conversation, null);
    void updateOutbox(conversation).then(release);
  }
}
