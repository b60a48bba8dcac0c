/** The transcripts of Claude Code: one JSON text on each line. */
import { asRecord, isRecord } from "../normalise.ts";
import {
  contentOf,
  conversationOfTimedMessages,
  firstText,
  type ImportedConversation,
  type Item,
} from "./conversation.ts";

/** What was said in one line: no tool's input or result, and no helper's side talk. */
export function readSpokenText({ type, message, isMeta, isSidechain }: Item): string {
  if ((type !== "user" && type !== "assistant") || isMeta || isSidechain) return "";
  const { content } = asRecord(message);
  return contentOf(
    Array.isArray(content) ? content.filter((part) => isRecord(part) && part.type === "text") : content,
  );
}

export const isSpokenLine = (line: Item): boolean =>
  typeof line.sessionId === "string" && readSpokenText(line) !== "";

export function readClaudeCodeLines(lines: readonly Item[]): ImportedConversation[] {
  const spoken = lines.filter(isSpokenLine);
  return [
    conversationOfTimedMessages(
      "claude-code",
      { id: spoken.at(-1)?.sessionId },
      spoken.map((line) => ({
        role: firstText(line.type),
        content: readSpokenText(line),
        time: firstText(line.timestamp),
      })),
    ),
  ];
}
