/** What of a conversation may leave the device. Every request that carries a message's text asks here. */

import { CUT_NOTES, writeCutLine } from "#common/chat/cutNotes.ts";
import { findLastAsked } from "#common/chat/lastAsked.ts";
import type { ModelPin } from "#common/chat/wire.ts";
import type { PrivacyMode } from "../api/privacyMode.ts";
import { projectsStore } from "../stores/projects.ts";
import type { ChatMessage } from "./messages.ts";
import { vendorOfPin } from "./models.ts";

/** False for what was never sent and for error bubbles: they are neither context nor history. */
export const isPartOfConversation = (message: ChatMessage): boolean =>
  !message._unsent && !message.error && !message._streaming;

/** What was said in Incognito goes along in that mode alone: an answer that is saved could repeat it. */
export const mayGoAlong = ({ _privacy }: ChatMessage, privacy: PrivacyMode): boolean =>
  _privacy !== "incognito" || privacy === "incognito";

/**
 * Whether a question was left without an answer, as after a failure or a lost connection. Conversations from other tools
 * may have several messages in a row that one answer follows; `picked_model` tells the chat's own answers from those.
 */
export function isUnanswered(messages: readonly ChatMessage[], index: number): boolean {
  if (messages[index]?.role !== "user" || messages[index + 1]?.role === "assistant") return false;
  const answer = messages.slice(index + 1).find(({ role }) => role === "assistant");
  return !answer || answer.picked_model !== undefined;
}

/** The vendor's content filter has ended this answer. Those of the window say so in their text. */
export const wasFiltered = (message: ChatMessage | undefined): boolean =>
  message?.role === "assistant" &&
  (message.interrupted === CUT_NOTES.filtered || message.content.includes(writeCutLine("filtered")));

/** A vendor that has stopped an answer stops every later one too, as long as the question goes along. */
export const withoutFiltered = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.filter(
    (message, index) =>
      !wasFiltered(message) && !(message.role === "user" && wasFiltered(messages[index + 1])),
  );

/**
 * The text of a message for a request made in the given mode. A private turn only ever leaves again as it was
 * really sent or received. Null: in private mode, a message of another mode must pass the local step first.
 */
export function outboundText(message: ChatMessage, privacy: PrivacyMode): string | null {
  if (message._privacy === "private") return message._wireText ?? null;
  return privacy === "private" ? null : message.content;
}

/**
 * Of a question that was asked again for another model, later questions take only the newer answer along. One that was
 * stopped or broke off replaces none.
 */
export function withoutRepeated(messages: readonly ChatMessage[]): ChatMessage[] {
  const nameOf = ({ repeats, id }: ChatMessage) => repeats ?? id;
  const answerTo = (index: number) =>
    messages[index + 1]?.role === "assistant" ? messages[index + 1] : null;
  const newest = new Map<string | undefined, number>();
  messages.forEach((message, index) => {
    const answer = message.role === "user" && answerTo(index);
    if (answer && !answer.canceled && !answer.interrupted) newest.set(nameOf(message), index);
  });
  let isReplaced = false;
  return messages.filter((message, index) => {
    const whole = newest.get(nameOf(message));
    if (message.role === "user") isReplaced = whole !== undefined && (index < whole || !answerTo(index));
    return !isReplaced;
  });
}

/** What goes along with a question in the given mode. The page names by it what stays out. */
export const listTakenAlong = (messages: readonly ChatMessage[], privacy: PrivacyMode): ChatMessage[] =>
  withoutRepeated(
    messages.filter((message) => isPartOfConversation(message) && mayGoAlong(message, privacy)),
  );

export interface ConversationName {
  session_id: string;
  answered_here?: true;
  project_id?: string | undefined;
}

/** For work on a draft: no vendor reads it but the one that is going to answer. */
export interface DraftName extends ConversationName {
  vendor?: string | undefined;
  /** With its vendor. */
  model?: ModelPin | undefined;
}

/** Who is going to answer. */
export function nameReader(pin: ModelPin | null | undefined): Pick<DraftName, "vendor" | "model"> {
  const vendor = vendorOfPin(pin);
  return vendor && pin ? { vendor, model: pin } : {};
}

/**
 * Names the conversation in a request that carries any of its text: the service then sends it to nobody who may not have
 * it. Of some chats only this page knows that a model on this computer has answered last.
 */
export function nameConversation(id: string, messages: readonly ChatMessage[]): ConversationName {
  const isLocal = findLastAsked(messages.filter(({ _unsent }) => !_unsent))?.vendor === "ollama";
  const project_id = projectsStore.getState().activeProject?.id;
  return { session_id: id, ...(isLocal && { answered_here: true }), project_id };
}

const taken = new WeakMap<ChatMessage, ChatMessage>();

/** An answer as its reader saw it last: rewritten, or of the one model that the chat goes on with. */
export function asTakenAlong(message: ChatMessage): ChatMessage {
  const { _rewritten, continued_with, council_responses = [] } = message;
  const chosen = council_responses.find(({ vendor, model }) => `${vendor}:${model}` === continued_with);
  const content = _rewritten ?? chosen?.content;
  if (!content) return message;
  // The same object each time: what was replaced in it is remembered by it.
  const known = taken.get(message) ?? { ...message, content, _wireText: undefined };
  taken.set(message, known);
  return known;
}

/** Whether a message was written in a mode that is stored. Private turns are stored only under encryption. */
export const isForHistory = (
  { _ephemeral, _privacy }: Pick<ChatMessage, "_ephemeral" | "_privacy">,
  encrypted: boolean,
): boolean => !_ephemeral && (encrypted || _privacy !== "private");

/** The messages that history may hold. */
export const storableMessages = (messages: readonly ChatMessage[], encrypted: boolean): ChatMessage[] =>
  messages.filter((message) => isPartOfConversation(message) && isForHistory(message, encrypted));
