/**
 * The exports of other assistants. Each format tells whether a document is one of its own and reads the
 * conversations in it.
 */

import { chatGptMessageText } from "#common/imports/chatgpt.ts";
import { claudeMessageText } from "#common/imports/claude.ts";
import { groupCopilotRows, isCopilotRow } from "#common/imports/copilot.ts";
import { deepSeekFragments, hasFragments } from "#common/imports/deepseek.ts";
import { readGeminiActivity } from "#common/imports/gemini.ts";
import { groupGrokChatItems } from "#common/imports/grok.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import type { ImportVendor } from "#common/vocabulary.ts";
import {
  contentOf,
  digestOf,
  type ImportedConversation,
  messageOf,
  records,
  text,
  timeOf,
} from "./conversation.ts";

type Item = Record<string, unknown>;
/** The last two are always told by their shape, so the choice of a vendor does not list them. */
export type ExportSource = ImportVendor | "copilot" | "claude-code";

/** An item is one conversation, or one message of the conversations that `group` puts together. */
type Format = { readonly recognises: (item: Item) => boolean } & (
  | { readonly read: (item: Item) => ImportedConversation }
  | { readonly group: (items: Item[]) => ImportedConversation[] }
);

/** A conversation kept as a tree: the branch that the user saw last, from its root on. */
function branchOf(mapping: Item, current: unknown): Item[] {
  // New exports name a node's parent, but not its children.
  const parents = new Set(Object.values(mapping).map((node) => asRecord(node).parent));
  const leaf = mapping[text(current)] ?? Object.entries(mapping).findLast(([id]) => !parents.has(id))?.[1];
  const branch: Item[] = [];
  const seen = new Set<unknown>();
  for (let node: unknown = leaf; isRecord(node) && !seen.has(node); node = mapping[text(node.parent)]) {
    seen.add(node);
    if (isRecord(node.message)) branch.push(node.message);
  }
  return branch.reverse();
}

/** Messages that nest in `children`: the latest reply to each. A flat list stays as it is. */
function lastBranchOf(messages: Item[]): Item[] {
  if (!messages.some((message) => records(message.children).length > 0)) return messages;
  const branch: Item[] = [];
  for (let node = messages.at(-1); node; node = records(node.children).at(-1)) branch.push(node);
  return branch;
}

const isTree = (item: Item) => isRecord(item.mapping);

const withoutTags = (html: string) =>
  html
    .replace(/<\/?pre\b[^>]*>/gi, "\n```\n")
    .replace(/<\/t[dh]>\s*<t[dh]\b[^>]*>/gi, " | ")
    .replace(/<(?:br|\/p|\/li|\/tr|\/h\d|\/div)[^>]*>/gi, "\n")
    .replace(/<[^>]*>/g, "")
    .replace(/&(?:nbsp|#160);/g, " ")
    .replace(/&lt;/g, "<")
    .replace(/&gt;/g, ">")
    .replace(/&quot;/g, '"')
    .replace(/&#39;/g, "'")
    .replace(/&amp;/g, "&")
    .replace(/\n{3,}/g, "\n\n")
    .trim();

/** What was said in one line of a Claude Code transcript: no tool's input or result, and no helper's side talk. */
export function readSpokenText({ type, message, isMeta, isSidechain }: Item): string {
  if ((type !== "user" && type !== "assistant") || isMeta || isSidechain) return "";
  const { content } = asRecord(message);
  return contentOf(
    Array.isArray(content) ? records(content).filter((part) => part.type === "text") : content,
  );
}

function fromTimedMessages(
  head: Pick<ImportedConversation, "id" | "title">,
  messages: readonly { role: string; content: string; time: string | undefined }[],
): ImportedConversation {
  return {
    ...head,
    timestamp: timeOf(messages.at(-1)?.time),
    messages: messages.flatMap(({ role, content, time }) => messageOf(role, content, time)),
  };
}

/** A plain list of messages, as most self-hosted assistants export it. */
function plain(item: Item, messages: unknown): ImportedConversation {
  const held = isRecord(messages) ? Object.values(messages) : messages;
  return {
    id: text(item.id ?? item.conversationId ?? item.session_id),
    title: text(item.title ?? item.name),
    timestamp: timeOf(
      item.updated_at ??
        item.updatedAt ??
        item.created_at ??
        item.createdAt ??
        item.started_at ??
        item.timestamp,
    ),
    messages: records(held).flatMap((message) =>
      messageOf(
        message.isCreatedByUser === true ? "user" : (message.role ?? message.from ?? message.sender),
        contentOf(message.content) || contentOf(message.text ?? message.value),
        message.timestamp ?? message.createdAt ?? message.created_at,
      ),
    ),
  };
}

/** In the order in which they are tried: the special ones before the general ones. */
const FORMATS: readonly (readonly [ExportSource, Format])[] = [
  [
    "deepseek",
    {
      recognises: (item) => hasFragments(item.mapping),
      read: (item) => ({
        id: text(item.id),
        title: text(item.title),
        timestamp: timeOf(item.updated_at ?? item.inserted_at),
        messages: branchOf(asRecord(item.mapping), undefined).flatMap((message) =>
          deepSeekFragments(message).flatMap(({ role, content }) =>
            messageOf(role, content, message.inserted_at),
          ),
        ),
      }),
    },
  ],
  [
    "chatgpt",
    {
      recognises: isTree,
      read: (item) => ({
        id: text(item.conversation_id ?? item.id),
        title: text(item.title),
        timestamp: timeOf(item.update_time ?? item.create_time),
        messages: branchOf(asRecord(item.mapping), item.current_node)
          // What tools answered was never shown as a message.
          .filter((message) => asRecord(message.author).role !== "tool")
          .flatMap((message) =>
            messageOf(asRecord(message.author).role, chatGptMessageText(message), message.create_time),
          ),
      }),
    },
  ],
  [
    "claude",
    {
      recognises: (item) => Array.isArray(item.chat_messages),
      read: (item) => ({
        id: text(item.uuid),
        title: text(item.name),
        timestamp: timeOf(item.updated_at ?? item.created_at),
        messages: records(item.chat_messages).flatMap((message) =>
          messageOf(message.sender, claudeMessageText(message), message.created_at),
        ),
      }),
    },
  ],
  [
    "grok",
    {
      recognises: (item) => Array.isArray(item.responses) && isRecord(item.conversation),
      read: ({ conversation, responses }) => ({
        id: text(asRecord(conversation).id ?? asRecord(conversation).conversation_id),
        title: text(asRecord(conversation).title),
        timestamp: timeOf(asRecord(conversation).modify_time ?? asRecord(conversation).create_time),
        messages: records(responses)
          .map((entry) => asRecord(entry.response ?? entry))
          .flatMap(({ sender, message, create_time }) => messageOf(sender, text(message), create_time)),
      }),
    },
  ],
  [
    "grok",
    {
      recognises: (item) => isRecord(item.grokChatItem),
      group: (items) =>
        [...groupGrokChatItems(items)].map(([id, messages]) => fromTimedMessages({ id }, messages)),
    },
  ],
  [
    "copilot",
    {
      recognises: isCopilotRow,
      // The rows have no id. With its first time, a title still names the conversation when it has grown.
      group: (rows) =>
        [...groupCopilotRows(rows)].map(([title, messages]) =>
          fromTimedMessages({ id: digestOf([title, messages[0]?.time]), title }, messages),
        ),
    },
  ],
  [
    "claude-code",
    {
      recognises: (line) => typeof line.sessionId === "string" && readSpokenText(line) !== "",
      group: (lines) => [
        fromTimedMessages(
          { id: text(lines.at(-1)?.sessionId) },
          lines.map((line) => ({
            role: text(line.type),
            content: readSpokenText(line),
            time: text(line.timestamp),
          })),
        ),
      ],
    },
  ],
  [
    "gemini",
    {
      recognises: (item) => readGeminiActivity(item) !== undefined,
      read: (item) => {
        const { prompt = "", answerHtml = [], time } = readGeminiActivity(item) ?? {};
        return fromTimedMessages({ title: cutBeforeSecret(prompt, 80) }, [
          { role: "user", content: prompt, time },
          { role: "assistant", content: answerHtml.map(withoutTags).join("\n"), time },
        ]);
      },
    },
  ],
  [
    "perplexity",
    {
      recognises: (item) => records(item.entries).some((entry) => "query" in entry || "query_str" in entry),
      read: (item) => ({
        id: text(item.context_uuid ?? item.id ?? item.uuid),
        title: text(item.context_title ?? item.title),
        timestamp: timeOf(item.updated_at ?? item.created_at ?? records(item.entries).at(-1)?.created_at),
        messages: records(item.entries).flatMap((entry) => [
          ...messageOf("user", text(entry.query ?? entry.query_str), entry.created_at),
          ...messageOf("assistant", contentOf(entry.answer ?? entry.response), entry.created_at),
        ]),
      }),
    },
  ],
  [
    "open-webui",
    {
      recognises: (item) => isRecord(item.chat),
      read: (item) => {
        const chat = asRecord(item.chat);
        return plain({ ...chat, ...item }, chat.messages ?? asRecord(chat.history).messages);
      },
    },
  ],
  [
    "librechat",
    {
      recognises: (item) => Array.isArray(item.messagesTree ?? item.messages) && "conversationId" in item,
      read: (item) => plain(item, lastBranchOf(records(item.messagesTree ?? item.messages))),
    },
  ],
  [
    "hermes",
    {
      recognises: (item) => Array.isArray(item.messages) || Array.isArray(item.conversations),
      read: (item) => plain(item, item.messages ?? item.conversations),
    },
  ],
];

/** Exports hold one conversation, a list of them, or a list under a name. */
const itemsIn = (document: unknown): Item[] =>
  Array.isArray(document)
    ? records(document)
    : isRecord(document)
      ? (["conversations", "threads", "chats"]
          .map((name) => records(document[name]))
          .find((items) => items.some((item) => FORMATS.some(([, { recognises }]) => recognises(item)))) ?? [
          document,
        ])
      : [];

export interface ReadExport {
  readonly vendor: ExportSource;
  readonly conversations: ImportedConversation[];
}

/** The conversations of a JSON export; undefined when no format, or not the one asked for, recognises it. */
export function readExport(document: unknown, wanted?: ExportSource): ReadExport | undefined {
  const items = itemsIn(document);
  const found = FORMATS.find(
    ([vendor, { recognises }]) => (!wanted || vendor === wanted) && items.some(recognises),
  );
  if (!found) return undefined;
  const [vendor, format] = found;
  const own = items.filter(format.recognises);
  return { vendor, conversations: "group" in format ? format.group(own) : own.map(format.read) };
}

const SPEAKER =
  /^\s*(?:#{1,6}\s*|\*\*|__)?(user|you|human|me|assistant|ai|model|chatgpt|claude|gemini|grok|deepseek|perplexity)(?:\s+said)?\s*:?\s*(?:\*\*|__)?\s*:?\s*$/i;

const FENCE = /^\s*(`{3,}|~{3,})(.*)$/;

/** A text with speakers on lines of their own, or any other text as one note. Code holds no speakers. */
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
    if (!openFence && !speaker) title ??= /^#\s+(.+)$/.exec(line)?.[1]?.trim();
  }
  const messages = sections.flatMap(({ speaker, lines }, at) => {
    const content = `${at === 0 ? metadata : ""}${lines.join("\n")}`.trim();
    // A title alone before the first speaker is no message.
    return at === 0 && sections.length > 1 && /^#\s+.*$/.test(content) ? [] : messageOf(speaker, content);
  });
  return { title: title ?? name, messages };
}
