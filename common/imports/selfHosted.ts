/** The exports of assistants that people run themselves: mostly plain lists of messages, under changing names. */
import { asRecord, isRecord } from "../normalise.ts";
import {
  buildMessage,
  contentOf,
  conversationOf,
  type ImportedConversation,
  type ImportedMessage,
  type Item,
  isoTime,
} from "./conversation.ts";

/**
 * Compared with a speaker in lower case, so an entry with a capital would never match.
 */
const USERS = ["user", "human", "you", "me", "request"];

const recordsIn = (value: unknown): Item[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * A speaker that is neither system, user nor tool counts as the assistant, also when no name is
 * given.
 */
function readMessage(message: Item): ImportedMessage[] {
  const speaker = String(message.role ?? message.from ?? message.sender ?? "").toLowerCase();
  if (speaker === "system") return [];
  const byUser = message.isCreatedByUser === true || USERS.includes(speaker);
  // `||` rather than `??`, so that empty content also falls back to `text` or `value`.
  return buildMessage(
    byUser ? "user" : speaker === "tool" ? "tool" : "assistant",
    contentOf(message.content) || contentOf(message.text ?? message.value),
    isoTime(message.timestamp ?? message.createdAt ?? message.created_at),
  );
}

/**
 * `messages` may be a list or an object whose values are the messages; anything else gives a
 * conversation without messages.
 */
function readPlain(tool: string, item: Item, messages: unknown): ImportedConversation {
  const created = item.created_at ?? item.createdAt ?? item.started_at ?? item.timestamp;
  return conversationOf(tool, {
    id: item.id ?? item.conversationId ?? item.session_id,
    title: item.title ?? item.name,
    created: isoTime(created),
    updated: isoTime(item.updated_at ?? item.updatedAt ?? created),
    messages: recordsIn(isRecord(messages) ? Object.values(messages) : messages).flatMap(readMessage),
  });
}

export function readOpenWebUi(item: Item): ImportedConversation {
  const chat = asRecord(item.chat);
  // Fields of the outer item win over those of the same name in `chat`.
  return readPlain("open-webui", { ...chat, ...item }, chat.messages ?? asRecord(chat.history).messages);
}

/** Messages can nest in `children`: then the latest reply to each counts. */
export function readLibreChat(item: Item): ImportedConversation {
  const messages = recordsIn(item.messagesTree ?? item.messages);
  const isTree = messages.some(({ children }) => recordsIn(children).length > 0);
  const branch: Item[] = [];
  // If A has the replies B and C, and C has D, the branch is A, C, D. A flat list must not take
  // this path: without children the walk would stop after its last message.
  if (isTree)
    for (let node = messages.at(-1); node; node = recordsIn(node.children).at(-1)) branch.push(node);
  return readPlain("librechat", item, isTree ? branch : messages);
}

export const readHermes = (item: Item): ImportedConversation =>
  readPlain("hermes", item, item.messages ?? item.conversations);
