/** A conversation's messages as history gets them: without what was said in private, which a later answer may repeat. */
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { isForHistory } from "../../../lib/chat/outbound.ts";
import { patternOf } from "../../../lib/chat/privacy/placeholders.ts";
import { type HistoryMessage, toHistoryMessage } from "../../../lib/history/record.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import type { Conversation } from "./conversation.ts";

/** Stands in history where an answer names something private. */
const PRIVATE_WORD = "[private]";

/** As it came from the model: the page has put back what this device had hidden. */
export const ownWords = ({ role, content, _wireText, _streaming }: ChatMessage) =>
  role === "user" ? content : (_wireText ?? (_streaming ? "" : content));

/** What this device has hidden and no message for history says by itself. */
function listPrivateWords({ getState, reversalMap }: Conversation): string[] {
  const { messages } = getState();
  const open = messages.filter((message) => isForHistory(message, isHistoryEncrypted()));
  if (reversalMap.size === 0 || open.length === messages.length) return [];
  const hidden = [...new Set(reversalMap.values())];
  const said = new Set(open.map(ownWords).join("\n").match(patternOf(hidden)));
  return hidden.filter((word) => !said.has(word));
}

export function toHistory(conversation: Conversation, messages: readonly ChatMessage[]): HistoryMessage[] {
  const words = listPrivateWords(conversation);
  if (words.length === 0) return messages.map(toHistoryMessage);
  const pattern = patternOf(words);
  const cover = (_: string, field: unknown) =>
    typeof field === "string" ? field.replace(pattern, PRIVATE_WORD) : field;
  return messages.map((message) => {
    const kept = toHistoryMessage(message);
    return message.role === "user" ? kept : JSON.parse(JSON.stringify(kept), cover);
  });
}
