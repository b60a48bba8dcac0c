/** Turns the parsed export of each assistant into conversation records, in the export's order. */
import { chatGptMessageText } from "#common/imports/chatgpt.ts";
import { claudeMessageText } from "#common/imports/claude.ts";
import { groupCopilotRows, isCopilotRow } from "#common/imports/copilot.ts";
import { deepSeekFragments, hasFragments } from "#common/imports/deepseek.ts";
import { isGeminiActivity, readGeminiActivity } from "#common/imports/gemini.ts";
import { grokTime, groupGrokChatItems } from "#common/imports/grok.ts";
import { asRecord } from "#common/normalise.ts";
import type { ConversationRecord, HistoryMessage } from "../../../lib/history/record.ts";
import { htmlToText } from "./htmlToText.ts";
import { messagesInOrder } from "./messageTree.ts";
import {
  conversationsIn,
  firstText,
  fromEpochSeconds,
  type Item,
  itemsOf,
  joinTexts,
  messageOf,
  recordOf,
  recordOfTimedMessages,
} from "./shapes.ts";

/**
 * Any role but user and assistant gives an empty list, which the caller's flatMap drops. The role
 * is looked at before the parts, so odd parts in a skipped message do no harm.
 */
function readChatGptMessage(message: Item): HistoryMessage[] {
  const { role } = asRecord(message.author);
  const { parts } = asRecord(message.content);
  if (role !== "user" && role !== "assistant") return [];
  // Missing or null parts pass. An object here throws, and as nothing in this module catches it,
  // one such message ends the reading of the whole document.
  if (parts && !Array.isArray(parts)) throw new TypeError("A message's parts are not a list.");
  return messageOf(role === "user", chatGptMessageText(message), fromEpochSeconds(message.create_time));
}

/**
 * All branches of the tree end up in one list of messages. A create_time that is no number becomes
 * NaN, which messagesInOrder counts as 0, so that message sorts at its parent's time instead of
 * breaking the sort.
 */
export const parseChatGptExport = (document: unknown): ConversationRecord[] =>
  conversationsIn(document).map((item) =>
    recordOf("chatgpt", {
      sourceId: item.id ?? item.conversation_id,
      title: item.title,
      created: fromEpochSeconds(item.create_time),
      updated: fromEpochSeconds(item.update_time),
      messages: messagesInOrder(item.mapping, ({ create_time }) => Number(create_time)).flatMap(
        readChatGptMessage,
      ),
    }),
  );

/**
 * Messages stay in the order of the export, with no sorting by time. Any sender but "human" counts
 * as the assistant.
 */
export const parseClaudeExport = (document: unknown): ConversationRecord[] =>
  conversationsIn(document).map((item) =>
    recordOf("claude", {
      sourceId: item.uuid,
      title: item.name,
      created: item.created_at,
      updated: item.updated_at,
      messages: itemsOf(item.chat_messages).flatMap((message) =>
        messageOf(message.sender === "human", claudeMessageText(message), message.created_at),
      ),
    }),
  );

/**
 * Objects, null and undefined give an empty text, where String() alone would put "[object Object]"
 * or "undefined" into the conversation. The number 0 and false are kept, as "0" and "false".
 */
function geminiText(value: unknown): string {
  if (Array.isArray(value)) return joinTexts(value);
  return ["string", "number", "boolean"].includes(typeof value) ? String(value) : "";
}

/** Takeout has no thread ids, so each activity is one conversation. */
function readTakeoutActivity(item: Item): ConversationRecord[] {
  const activity = readGeminiActivity(item);
  if (!activity) return [];
  const { prompt, answerHtml, time } = activity;
  // Empty pieces are dropped after the conversion, as markup may hold no text at all. Texts of
  // "A", "" and "B" give two paragraphs, with no gap for the middle one.
  const answer = answerHtml.map(htmlToText).filter(Boolean).join("\n\n");
  return [
    recordOfTimedMessages("gemini", { title: prompt.slice(0, 100) }, [
      { role: "user", content: prompt, time },
      { role: "assistant", content: answer, time },
    ]),
  ];
}

export function parseGeminiExport(document: unknown): ConversationRecord[] {
  const items = conversationsIn(document, "conversations");
  // A single activity settles it for the whole list, and items that can't be read as activities
  // are then left out.
  if (items.some(isGeminiActivity)) return items.flatMap(readTakeoutActivity);
  return items.map((item) =>
    recordOf("gemini", {
      title: item.title,
      created: item.createTime,
      updated: item.updateTime,
      messages: itemsOf(item.messages ?? item.turns).flatMap((message) =>
        messageOf(message.role === "user", geminiText(message.parts ?? message.content), message.createTime),
      ),
    }),
  );
}

export function parseCopilotExport(document: unknown): ConversationRecord[] {
  const items = conversationsIn(document, "conversations");
  // The first item decides for all. Rows are messages rather than conversations, so they are
  // grouped by title first, and an empty title becomes null.
  if (isCopilotRow(items[0]))
    return [...groupCopilotRows(items)].map(([title, messages]) =>
      recordOfTimedMessages("copilot", { title: title || null }, messages),
    );
  // A lone timestamp serves as both the start and the end when the item has no times of its own
  // for them.
  return items.map((item) =>
    recordOf("copilot", {
      title: item.title ?? item.name,
      created: item.created_at ?? item.timestamp,
      updated: item.updated_at ?? item.timestamp,
      messages: itemsOf(item.turns ?? item.messages).flatMap((message) =>
        messageOf(
          message.role === "user" || message.role === "human",
          firstText(message.message, message.content, message.text),
          message.timestamp ?? message.created_at,
        ),
      ),
    }),
  );
}

function readGrokSiteConversation({ conversation, responses }: Item): ConversationRecord {
  const head = asRecord(conversation);
  return recordOf("grok", {
    sourceId: head.id ?? head.conversation_id,
    title: head.title,
    created: grokTime(head.create_time),
    updated: grokTime(head.modify_time),
    messages: itemsOf(responses).flatMap((entry) => {
      // A response may be wrapped in an object of its own or stand in the list directly.
      const { sender, message, create_time } = asRecord(entry.response ?? entry);
      return messageOf(
        firstText(sender).toLowerCase() === "human",
        firstText(message),
        grokTime(create_time),
      );
    }),
  });
}

/**
 * The order of the times matters: epoch seconds are tried first, then Grok's own form of the same
 * field, and created_at or updated_at only when neither gives a value. No sourceId is set for this
 * shape.
 */
const readGrokConversation = (item: Item): ConversationRecord =>
  recordOf("grok", {
    title: item.title ?? item.name,
    created: fromEpochSeconds(item.create_time) ?? grokTime(item.create_time) ?? item.created_at,
    updated: fromEpochSeconds(item.update_time) ?? grokTime(item.update_time) ?? item.updated_at,
    messages: itemsOf(item.conversation ?? item.messages ?? item.turns).flatMap((message) =>
      messageOf(
        message.role === "user" || message.sender === "human",
        firstText(message.content, message.message, message.text),
        message.created_at ?? message.timestamp,
      ),
    ),
  });

export function parseGrokExport(document: unknown): ConversationRecord[] {
  const items = conversationsIn(document, "conversations");
  // Such a list holds single messages, so they are grouped first, and the key of each group
  // becomes the sourceId of its conversation.
  if (items[0]?.grokChatItem)
    return [...groupGrokChatItems(items)].map(([sourceId, messages]) =>
      recordOfTimedMessages("grok", { sourceId }, messages),
    );
  // Here each item is judged by itself, so one list may mix both shapes. Having the key is enough,
  // even if its value is null.
  return items.map((item) =>
    "responses" in item ? readGrokSiteConversation(item) : readGrokConversation(item),
  );
}

/**
 * One node can hold several fragments, and each becomes a message with the node's time. A time
 * that can't be parsed is NaN, which messagesInOrder treats as 0.
 */
const readFragmentTree = (item: Item, tool: string): ConversationRecord =>
  recordOf(tool, {
    sourceId: item.id,
    title: item.title,
    created: item.inserted_at,
    updated: item.updated_at,
    messages: messagesInOrder(item.mapping, ({ inserted_at }) => Date.parse(firstText(inserted_at))).flatMap(
      (message) =>
        deepSeekFragments(message).flatMap(({ role, content }) =>
          messageOf(role === "user", content, message.inserted_at),
        ),
    ),
  });

/**
 * Both messages get the entry's one time, so the question has to come first in the list.
 */
const questionAndAnswer = ({ query, question, answer, created_at }: Item): HistoryMessage[] => [
  ...messageOf(true, firstText(query, question), created_at),
  ...messageOf(false, firstText(answer), created_at),
];

/**
 * Without times of its own, a conversation takes those of its first and last entry, which relies
 * on the entries being in order. With no entries, both stay undefined.
 */
function readEntries(item: Item, tool: string): ConversationRecord {
  const entries = itemsOf(item.entries);
  return recordOf(tool, {
    sourceId: item.context_uuid,
    title: item.context_title ?? item.title,
    created: item.created_at ?? entries[0]?.created_at,
    updated: item.updated_at ?? entries.at(-1)?.created_at,
    messages: entries.flatMap(questionAndAnswer),
  });
}

/**
 * The last candidate for the text is false unless the content is a list, so joinTexts is called
 * for lists alone.
 */
const readGenericMessage = (message: Item): HistoryMessage[] =>
  messageOf(
    message.role === "user" || message.sender === "human" || message.author === "user",
    firstText(message.content, message.text, Array.isArray(message.content) && joinTexts(message.content)),
    message.created_at ?? message.timestamp ?? message.createTime,
  );

export const parseGenericExport = (document: unknown, tool: string): ConversationRecord[] =>
  conversationsIn(document, "conversations", "chats", "threads").map((item) => {
    // The special shapes are tested before the plain lists. An item with such a mapping or with
    // entries never reaches the code below, even if it also has messages.
    if (hasFragments(item.mapping)) return readFragmentTree(item, tool);
    if (Array.isArray(item.entries)) return readEntries(item, tool);
    const list = item.messages ?? item.turns ?? item.chat_messages;
    // Without any list, the item itself is one question with its answer. An empty list is not
    // null, so it gives a conversation without messages.
    const messages = list == null ? questionAndAnswer(item) : itemsOf(list).flatMap(readGenericMessage);
    // Only a lone question and answer is titled by its own words, cut to 100 characters. An
    // untitled item with a list gets null.
    return recordOf(tool, {
      title: item.title ?? item.name ?? (list == null ? messages[0]?.content.slice(0, 100) : null),
      created: item.created_at ?? item.createTime,
      updated: item.updated_at ?? item.updateTime ?? item.created_at,
      messages,
    });
  });

/**
 * Each reader takes the parsed document alone. The two that share the generic reader are wrapped,
 * as it also needs the name of the tool.
 */
export const EXPORT_READERS = {
  chatgpt: parseChatGptExport,
  claude: parseClaudeExport,
  gemini: parseGeminiExport,
  perplexity: (document: unknown) => parseGenericExport(document, "perplexity"),
  copilot: parseCopilotExport,
  deepseek: (document: unknown) => parseGenericExport(document, "deepseek"),
  grok: parseGrokExport,
};

/**
 * Taken from the keys above, so a new reader extends the type by itself.
 */
export type ExportVendor = keyof typeof EXPORT_READERS;

/**
 * The dates are texts in the user's locale, for display and not for comparing. Both are null when
 * no record has a readable date.
 */
export interface ImportSummary {
  count: number;
  messages: number;
  from: string | null;
  to: string | null;
}

export function summarizeImport(records: readonly ConversationRecord[]): ImportSummary {
  // Unreadable dates go before the sort, since a comparison that yields NaN would leave the order
  // undefined. Their records still count in the totals below.
  const times = records
    .map(({ created_at }) => Date.parse(created_at))
    .filter((time) => !Number.isNaN(time))
    .sort((a, b) => a - b);
  // Compared with undefined and not by truthiness, because 0 is a valid time, the start of 1970.
  const dateOf = (time: number | undefined) =>
    time === undefined ? null : new Date(time).toLocaleDateString();
  return {
    count: records.length,
    messages: records.reduce((sum, { messages }) => sum + messages.length, 0),
    from: dateOf(times[0]),
    to: dateOf(times.at(-1)),
  };
}
