/** Claude's export: a list of conversations with their messages. */
import { asRecord } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationsIn,
  type ImportedConversation,
  type Item,
  itemsOf,
} from "./conversation.ts";

function blockText(block: unknown): unknown {
  const { type, text, name, input } = asRecord(block);
  if (type === "text") return text;
  return type === "tool_use" && name === "artifacts" ? asRecord(input).content : undefined;
}

/** `text` lacks artifacts and can be a placeholder, so the blocks come first. Long pasted text is an attachment. */
function messageText({ text, content, attachments }: Item): string {
  const own = Array.isArray(content) && content.length > 0 ? content.map(blockText) : [text];
  const pasted = Array.isArray(attachments)
    ? attachments.map((file) => asRecord(file).extracted_content)
    : [];
  return [...own, ...pasted].filter((part) => typeof part === "string" && part !== "").join("\n\n");
}

export const parseClaudeExport = (document: unknown): ImportedConversation[] =>
  conversationsIn(document, "conversations").map((item) =>
    conversationOf("claude", {
      id: item.uuid,
      title: item.name,
      created: item.created_at,
      updated: item.updated_at,
      messages: itemsOf(item.chat_messages).flatMap((message) =>
        buildMessage(message.sender === "human", messageText(message), message.created_at),
      ),
    }),
  );
