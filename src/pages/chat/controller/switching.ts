/** Which conversation the page shows: a new one, or one that history holds. */

import { findLastAsked, isFromHere, pinOfAnswer } from "#common/chat/lastAsked.ts";
import { turnsOf } from "#common/chat/mergeMessages.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { errorText } from "#ui/index.ts";
import { nextChance } from "../../../lib/api/connection.ts";
import { failureStatus, isConnectionFailure } from "../../../lib/api/errors.ts";
import { COMPOSER_PRIVACY_KEY, type PrivacyMode } from "../../../lib/api/privacyMode.ts";
import {
  readConversationSettings,
  resolveConversationSettings,
  settingsOfNewChat,
} from "../../../lib/chat/conversationSettings.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { nameConversation, storableMessages } from "../../../lib/chat/outbound.ts";
import { UnreadableConversation } from "../../../lib/history/stored.ts";
import { sessionLogStore } from "../../../lib/inspector/sessionLog.ts";
import { randomId } from "../../../lib/randomId.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import {
  type Conversation,
  changeSettings,
  createConversation,
  findHeldConversation,
} from "../state/conversation.ts";
import { readMessages } from "../state/history.ts";
import { findLocalModel } from "../state/modelPin.ts";
import type { ChatPage } from "../state/page.ts";

const RETRY_MS = 15_000;

/**
 * The conversation of an address. A stored one starts as `opening`: `loadStoredMessages` fills it. One from another
 * tool goes on as a new conversation, so that no later import replaces what is said here.
 */
export function conversationFor(thread: string | null, continues?: string | null): Conversation {
  if (thread) {
    const settings = resolveConversationSettings(thread, { isStored: true });
    return findHeldConversation(thread) ?? createConversation(thread, { settings, phase: "opening" });
  }
  const id = randomId();
  const settings = settingsOfNewChat(id);
  return continues
    ? createConversation(id, { settings, phase: "opening" }, continues)
    : createConversation(id, { settings });
}

/** The account's default holds only where neither the conversation nor this browser has a privacy mode. */
export function applyAccountPrivacy(page: ChatPage): void {
  const { conversation, account } = page.getState();
  const isSet =
    readConversationSettings(conversation.id).composerPrivacy || localStore.get(COMPOSER_PRIVACY_KEY);
  const composerPrivacy = account?.default_privacy_mode;
  if (composerPrivacy && !isSet)
    conversation.setState(({ settings }) => ({ settings: { ...settings, composerPrivacy } }));
}

export function showConversation(page: ChatPage, conversation: Conversation): void {
  page.setState({ conversation });
  applyAccountPrivacy(page);
  page.host?.showTrace(null);
}

/** A turn that still runs goes on in the conversation that is left. */
export function startNewChat(page: ChatPage): void {
  // Its own draft may have lost its files, which is told as it is shown.
  page.setState({ attachError: null });
  showConversation(page, conversationFor(null));
  sessionLogStore.getState().clear();
  sessionLogStore.getState().append("info", "Session started");
}

async function readUnlocking(page: ChatPage, id: string) {
  try {
    return await readMessages(id);
  } catch (failure) {
    const isLocked = failure instanceof UnreadableConversation && failure.problem === "vault-locked";
    if (isLocked && (await page.host?.ensureUnlocked())) return readMessages(id);
    throw failure;
  }
}

/** Whether the picked model has given no answer yet that history has. */
export const isPickedSince = ({ model, storedPick }: { model?: unknown; storedPick?: unknown }): boolean =>
  (model ?? "auto") !== (storedPick ?? "auto");

/**
 * The picked model stays with the conversation on every device: the latest pick that was answered holds. Answers that history
 * doesn't get, such as failures and incognito ones, are this page's own, and must not undo a later pick.
 */
export function followPickedModel(
  page: ChatPage,
  conversation: Conversation,
  messages: readonly ChatMessage[],
  hasLaterPick: boolean,
): void {
  const stored = storableMessages(messages, isHistoryEncrypted());
  const staysHere = nameConversation(conversation.id, messages).answered_here;
  // Who was asked aside does not count. The window's answers name no pick.
  const isCounted = (message: ChatMessage) => (staysHere ? isFromHere(message) : message.picked_model);
  const last = stored.findLast((message) => message.role === "assistant" && isCounted(message));
  const storedPick = last && (last.picked_model ?? "auto");
  const { settings } = conversation.getState();
  // Where the window has asked that model, this page knew none or a vendor's. Drafts from now on are written for it.
  if (staysHere && last && vendorOfPin(settings.usualModel) !== "ollama")
    changeSettings(conversation, { usualModel: pinOfAnswer({ vendor: last.vendor, model: last.model }) });
  if (!storedPick || storedPick === settings.storedPick) return;
  const model = storedPick === "auto" ? null : storedPick;
  // What arrives undoes no pick that was not asked yet, and sends no text away that was begun for a model on this computer.
  // What was told to such a model itself stays there.
  const isWrittenForHere = page.getState().input !== "" && findLocalModel(page.getState(), settings);
  const keepsPick = staysHere
    ? !last.picked_model && vendorOfPin(settings.model) === "ollama"
    : hasLaterPick || isWrittenForHere;
  changeSettings(conversation, { storedPick, ...(!keepsPick && { model, modelOptions: {} }) });
}

/**
 * A chat that was made private on another device is private here too, or its next question would go out as it is typed. Whoever
 * has gone back to Smart here since then stays there.
 */
export function followPrivacy(conversation: Conversation, messages: readonly ChatMessage[]): void {
  const last = storableMessages(messages, isHistoryEncrypted()).findLast(({ role }) => role === "assistant");
  const storedPrivacy: PrivacyMode = last?._privacy === "private" ? "private" : "smart";
  const { settings } = conversation.getState();
  if (!last || storedPrivacy === (settings.storedPrivacy ?? "smart")) return;
  const isMadePrivate = storedPrivacy === "private" && settings.composerPrivacy === "smart";
  changeSettings(conversation, { storedPrivacy, ...(isMadePrivate && { composerPrivacy: storedPrivacy }) });
}

/**
 * Memory that was switched off in a chat on another device is off here too, or its next question would take along what its user
 * keeps out. Whoever has switched it on again here since then has it on.
 */
export function followMemory(conversation: Conversation, messages: readonly ChatMessage[]): void {
  const last = storableMessages(messages, isHistoryEncrypted()).findLast(
    ({ context_meta }) => context_meta?.strategy,
  );
  const storedMemory = last?.context_meta?.strategy;
  if (!storedMemory || storedMemory === conversation.getState().settings.storedMemory) return;
  changeSettings(conversation, {
    storedMemory,
    ...(storedMemory === "off" && { contextStrategy: storedMemory }),
  });
}

/**
 * The model that has the conversation, for a device that knows only its messages. One that was asked a question again, as by
 * "try another model", answers no later one. The window's questions name themselves, and none above.
 */
function findUsualModel(messages: readonly ChatMessage[]): string | null {
  const isRepeated = ({ id, repeats }: ChatMessage) => Boolean(repeats) && repeats !== id;
  const own = turnsOf(messages).filter(([question]) => !question || !isRepeated(question));
  const last = findLastAsked(messages);
  const asked = last?.vendor === "ollama" ? last : findLastAsked(own.flat());
  return asked?.model ? pinOfAnswer(asked) : null;
}

/** What is typed meanwhile stays a draft of this conversation. */
async function waitForConnection(page: ChatPage, conversation: Conversation, isWanted: () => boolean) {
  conversation.setState({ notice: "This conversation opens as soon as there is a connection." });
  await nextChance(RETRY_MS);
  if (!isWanted()) return;
  await loadStoredMessages(page, conversation, isWanted);
  if (conversation.getState().phase !== "opening") conversation.setState({ notice: null });
}

/** A conversation that can't be read gives way to a new id: a turn under its own would replace all that is stored. */
export async function loadStoredMessages(
  page: ChatPage,
  conversation: Conversation,
  isWanted: () => boolean,
) {
  try {
    const { messages: read, projectId } = await readUnlocking(
      page,
      conversation.continues ?? conversation.id,
    );
    if (!isWanted()) return;
    const messages = read.map((message) => ({
      ...message,
      session_id: conversation.id,
      ...(conversation.continues && { id: randomId() }),
    }));
    if (!conversation.continues) conversation.storedIds = new Set(messages.map(({ id }) => id));
    const { usualModel } = conversation.getState().settings;
    // On another device only the messages tell which model the conversation has.
    if (!usualModel) changeSettings(conversation, { usualModel: findUsualModel(messages) });
    // What was set for all devices is no pick for a chat that a model on this computer has answered.
    const staysHere = nameConversation(conversation.id, messages).answered_here;
    if (staysHere && readConversationSettings(conversation.id).model === undefined)
      changeSettings(conversation, { model: null, modelOptions: {} });
    followPickedModel(page, conversation, messages, isPickedSince(readConversationSettings(conversation.id)));
    followPrivacy(conversation, messages);
    followMemory(conversation, messages);
    const isPrivate = messages.at(-1)?._privacy === "private";
    // History has no incognito chat: as a default, that mode is for new ones. Here it would lose what is said next.
    const isRefused = conversation.getState().settings.composerPrivacy === "incognito";
    const composerPrivacy = isPrivate
      ? "private"
      : (page.getState().account?.default_privacy_mode ?? "smart");
    if ((isPrivate || isRefused) && !readConversationSettings(conversation.id).composerPrivacy)
      changeSettings(conversation, { composerPrivacy });
    conversation.setState({ messages, phase: "idle", ...(!conversation.continues && { home: projectId }) });
  } catch (failure) {
    if (!isWanted()) return;
    if (isConnectionFailure(failure)) return waitForConnection(page, conversation, isWanted);
    const reason = failureStatus(failure) === 404 ? "It is not in your history." : errorText(failure);
    const fresh = createConversation(randomId(), {
      notice: `That conversation could not be opened, so this is a new one.\n${reason}`,
    });
    // Who reloads a private or incognito chat expects to be in one still.
    changeSettings(
      fresh,
      readConversationSettings(conversation.id).composerPrivacy ? conversation.getState().settings : {},
    );
    showConversation(page, fresh);
    page.host?.setThreadParam(null);
  }
}
