/** The two forms of a Grok export: from its own site, and inside an archive from X. */
import { asRecord, parseJson } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationOfTimedMessages,
  conversationsIn,
  firstText,
  fromEpochSeconds,
  type ImportedConversation,
  type Item,
  isoTime,
  itemsOf,
} from "./conversation.ts";

/** A time is an ISO text, or a database object that holds milliseconds. */
const grokTime = (value: unknown): string | undefined => (typeof value === "string" ? value : isoTime(value));

/** The JSON that a script file of an X archive assigns. The script is never run. */
export const parseAssignedJson = (script: string): unknown =>
  parseJson(script.slice(script.indexOf("=") + 1).replace(/;\s*$/, ""));

/** The items of an X archive by their chat, in file order: a question and its answer have the same time. */
function groupChatItems(items: readonly unknown[]) {
  const chats = new Map<
    string,
    { role: "user" | "assistant"; content: string; time: string | undefined }[]
  >();
  for (const item of items) {
    const { chatId, createdAt, sender, message } = asRecord(asRecord(item).grokChatItem);
    if (chatId == null) continue;
    const messages = chats.get(String(chatId)) ?? [];
    chats.set(String(chatId), messages);
    messages.push({
      role: asRecord(sender).name === "User" ? "user" : "assistant",
      content: typeof message === "string" ? message : "",
      time: grokTime(createdAt),
    });
  }
  return chats;
}

function readSiteConversation({ conversation, responses }: Item): ImportedConversation {
  const head = asRecord(conversation);
  return conversationOf("grok", {
    id: head.id ?? head.conversation_id,
    title: head.title,
    created: grokTime(head.create_time),
    updated: grokTime(head.modify_time),
    messages: itemsOf(responses).flatMap((entry) => {
      const { sender, message, create_time } = asRecord(entry.response ?? entry);
      return buildMessage(
        firstText(sender).toLowerCase() === "human",
        firstText(message),
        grokTime(create_time),
      );
    }),
  });
}

const readConversation = (item: Item): ImportedConversation =>
  conversationOf("grok", {
    title: item.title ?? item.name,
    created: fromEpochSeconds(item.create_time) ?? grokTime(item.create_time) ?? item.created_at,
    updated: fromEpochSeconds(item.update_time) ?? grokTime(item.update_time) ?? item.updated_at,
    messages: itemsOf(item.conversation ?? item.messages ?? item.turns).flatMap((message) =>
      buildMessage(
        message.role === "user" || message.sender === "human",
        firstText(message.content, message.message, message.text),
        message.created_at ?? message.timestamp,
      ),
    ),
  });

export function parseGrokExport(document: unknown): ImportedConversation[] {
  const items = conversationsIn(document, "conversations");
  if (items[0]?.grokChatItem)
    return [...groupChatItems(items)].map(([id, messages]) =>
      conversationOfTimedMessages("grok", { id }, messages),
    );
  return items.map((item) => ("responses" in item ? readSiteConversation(item) : readConversation(item)));
}
