/** The words of one message in a Claude export. */
import { asRecord } from "../normalise.ts";

function blockText(block: unknown): unknown {
  const { type, text, name, input } = asRecord(block);
  if (type === "text") return text;
  return type === "tool_use" && name === "artifacts" ? asRecord(input).content : undefined;
}

/** `text` lacks artifacts and can be a placeholder, so the blocks come first. Long pasted text is an attachment. */
export function claudeMessageText({ text, content, attachments }: Record<string, unknown>): string {
  const own = Array.isArray(content) && content.length > 0 ? content.map(blockText) : [text];
  const pasted = Array.isArray(attachments)
    ? attachments.map((file) => asRecord(file).extracted_content)
    : [];
  return [...own, ...pasted].filter((part) => typeof part === "string" && part !== "").join("\n\n");
}
