/** Conversations that were saved as a text, with the speakers on lines of their own. */
import { buildMessage, conversationOf, type ImportedConversation } from "./conversation.ts";

const SPEAKER =
  /^\s*(?:#{1,6}\s*|\*\*|__)?(user|you|human|me|assistant|ai|model|chatgpt|claude|gemini|grok|deepseek|perplexity)(?:\s+said)?\s*(?::\s*)?(?:(?:\*\*|__)\s*)?(?::\s*)?$/i;
const USERS = ["user", "you", "human", "me"];

const FENCE = /^\s*(`{3,}|~{3,})(.*)$/s;

/** Any other text is one note. Code holds no speakers. */
export function readMarkdown(source: string, name: string): ImportedConversation {
  const sections = [{ speaker: "user", lines: [] as string[] }];
  let title: string | undefined;
  // A block of metadata at the top counts as code.
  const metadata = /^---\r?\n(?:.*\r?\n)*?---(?:\r?\n|$)/.exec(source)?.[0] ?? "";
  let openFence = "";
  for (const line of source.slice(metadata.length).split(/\r?\n/)) {
    const [, fence = "", info = ""] = FENCE.exec(line) ?? [];
    if (!openFence) openFence = fence;
    else if (fence.startsWith(openFence) && info.trim() === "") openFence = "";
    const speaker = openFence ? undefined : SPEAKER.exec(line)?.[1];
    if (speaker) sections.push({ speaker, lines: [] });
    else sections.at(-1)?.lines.push(line);
    if (!openFence && !speaker) title ??= /^#\s+(\S.*)$/s.exec(line)?.[1]?.trim();
  }
  const messages = sections.flatMap(({ speaker, lines }, at) => {
    const content = `${at === 0 ? metadata : ""}${lines.join("\n")}`.trim();
    // A title alone before the first speaker is no message.
    if (at === 0 && sections.length > 1 && /^#\s+\S.*$/.test(content)) return [];
    return buildMessage(USERS.includes(speaker.toLowerCase()), content, null);
  });
  return conversationOf("markdown", { title: title ?? name, messages });
}
