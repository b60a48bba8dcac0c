/** The exports of Perplexity and DeepSeek, and the plain lists of messages that others deliver. */
import { asRecord } from "../normalise.ts";
import {
  buildMessage,
  contentOf,
  conversationOf,
  conversationsIn,
  firstText,
  type ImportedConversation,
  type ImportedMessage,
  type Item,
  itemsOf,
  joinTexts,
  OPENING_LENGTH,
  type ReadOptions,
} from "./conversation.ts";
import { messagesInOrder } from "./messageTree.ts";

/** DeepSeek's messages come as fragments of several kinds. */
export const hasFragments = (mapping: unknown): boolean =>
  Object.values(asRecord(mapping)).some((node) => Array.isArray(asRecord(asRecord(node).message).fragments));

/** Questions and answers; thinking and search fragments are left out. */
const readFragments = ({ fragments, inserted_at }: Item): ImportedMessage[] =>
  (Array.isArray(fragments) ? fragments : [])
    .map(asRecord)
    .filter(({ type }) => type === "REQUEST" || type === "RESPONSE")
    .flatMap(({ type, content }) => buildMessage(type === "REQUEST", firstText(content), inserted_at));

/**
 * One node can hold several fragments, so each message in the tree may become more than one, all
 * with that node's `inserted_at`.
 */
const readFragmentTree = (item: Item, tool: string, options?: ReadOptions): ImportedConversation =>
  conversationOf(tool, {
    id: item.id,
    title: item.title,
    created: item.inserted_at,
    updated: item.updated_at,
    messages: messagesInOrder(item, ({ inserted_at }) => Date.parse(firstText(inserted_at)), options).flatMap(
      readFragments,
    ),
  });

/**
 * `firstText` takes the first string even if it is empty, so an empty `query` hides `question`.
 * Blank sides yield no message, hence zero to two per entry.
 */
const questionAndAnswer = (entry: Item): ImportedMessage[] => [
  ...buildMessage(true, firstText(entry.query, entry.query_str, entry.question), entry.created_at),
  ...buildMessage(false, contentOf(entry.answer ?? entry.response), entry.created_at),
];

/** Perplexity's threads. */
function readEntries(item: Item, tool: string): ImportedConversation {
  const entries = itemsOf(item.entries);
  // Where the thread has no times of its own, the first and last entries supply them; this relies
  // on entries being listed oldest first. With no entries they stay undefined.
  return conversationOf(tool, {
    id: item.context_uuid ?? item.id ?? item.uuid,
    title: item.context_title ?? item.title,
    created: item.created_at ?? entries[0]?.created_at,
    updated: item.updated_at ?? entries.at(-1)?.created_at,
    messages: entries.flatMap(questionAndAnswer),
  });
}

/**
 * A `content` list is joined only when `text` is no string either; the `false` that stands for
 * "not a list" is skipped by `firstText`. Every sender not recognised as the user becomes the
 * assistant.
 */
const readPlainMessage = (message: Item): ImportedMessage[] =>
  buildMessage(
    message.role === "user" || message.sender === "human" || message.author === "user",
    firstText(message.content, message.text, Array.isArray(message.content) && joinTexts(message.content)),
    message.created_at ?? message.timestamp ?? message.createTime,
  );

export const parseGenericExport = (
  document: unknown,
  tool: string,
  options?: ReadOptions,
): ImportedConversation[] =>
  conversationsIn(document, "conversations", "chats", "threads").map((item) => {
    // The shape decides, not `tool`: a tree with fragments comes first, then `entries`, then a
    // message list.
    if (hasFragments(item.mapping)) return readFragmentTree(item, tool, options);
    if (Array.isArray(item.entries)) return readEntries(item, tool);
    const list = item.messages ?? item.turns ?? item.chat_messages;
    // Without any list, the item itself is read as one question with its answer.
    const messages = list == null ? questionAndAnswer(item) : itemsOf(list).flatMap(readPlainMessage);
    // No `id` is passed, so the result has none. Only a lone question and answer is titled from
    // its first message: 250 characters are cut to 100. A list without a title gets null.
    return conversationOf(tool, {
      title: item.title ?? item.name ?? (list == null ? messages[0]?.content.slice(0, OPENING_LENGTH) : null),
      created: item.created_at ?? item.createTime,
      updated: item.updated_at ?? item.updateTime ?? item.created_at,
      messages,
    });
  });
