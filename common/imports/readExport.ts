/**
 * The exports of other assistants, for the web import, the window and `dw import`: which assistant made one, and the
 * conversations in it. Each format has a file of its own beside this one.
 */
import { asRecord, isRecord } from "../normalise.ts";
import { parseChatGptExport } from "./chatgpt.ts";
import { parseClaudeExport } from "./claude.ts";
import { isSpokenLine, readClaudeCodeLines } from "./claudeCode.ts";
import {
  type ExportSource,
  type ExportVendor,
  firstText,
  type ImportedConversation,
  type Item,
  type ReadOptions,
  unwrap,
} from "./conversation.ts";
import { isCopilotRow, parseCopilotExport } from "./copilot.ts";
import {
  isStoredConversation,
  isWindowConversation,
  parseCorvaneExport,
  readWindowConversation,
} from "./corvane.ts";
import { isGeminiActivity, parseGeminiExport } from "./gemini.ts";
import { hasFragments, parseGenericExport } from "./generic.ts";
import { parseGrokExport } from "./grok.ts";
import { readHermes, readLibreChat, readOpenWebUi } from "./selfHosted.ts";

type Reader = (document: unknown, options?: ReadOptions) => ImportedConversation[];

/** The assistants that run in the cloud. Their readers fail on a damaged export. */
export const EXPORT_READERS: Record<ExportVendor, Reader> = {
  corvane: parseCorvaneExport,
  chatgpt: parseChatGptExport,
  claude: parseClaudeExport,
  gemini: parseGeminiExport,
  perplexity: (document, options) => parseGenericExport(document, "perplexity", options),
  copilot: parseCopilotExport,
  deepseek: (document, options) => parseGenericExport(document, "deepseek", options),
  grok: parseGrokExport,
};

const isListOfSpeech = (list: unknown) =>
  Array.isArray(list) && ["from", "role"].some((name) => name in asRecord(list[0]));

const LOCAL_READERS: Record<
  Exclude<ExportSource, ExportVendor | "markdown">,
  { recognises(item: Item): boolean; read(items: Item[]): ImportedConversation[] }
> = {
  "corvane-desktop": {
    recognises: isWindowConversation,
    read: (items) => items.map(readWindowConversation),
  },
  "claude-code": { recognises: isSpokenLine, read: readClaudeCodeLines },
  "open-webui": { recognises: ({ chat }) => isRecord(chat), read: (items) => items.map(readOpenWebUi) },
  librechat: {
    recognises: (item) => Array.isArray(item.messagesTree ?? item.messages) && "conversationId" in item,
    read: (items) => items.map(readLibreChat),
  },
  hermes: {
    recognises: ({ messages, conversations }) => Array.isArray(messages) || isListOfSpeech(conversations),
    read: (items) => items.map(readHermes),
  },
};

type Recognises = (item: Item) => boolean;
type Shape = readonly [ExportSource, Recognises];

/** What each vendor delivers today, in the order in which it is tried. */
const SHAPES_OF_VENDORS: Record<ExportVendor, Recognises> = {
  corvane: isStoredConversation,
  gemini: isGeminiActivity,
  grok: ({ responses, grokChatItem }) => Array.isArray(responses) || isRecord(grokChatItem),
  deepseek: ({ mapping }) => hasFragments(mapping),
  chatgpt: ({ mapping }) => isRecord(mapping),
  claude: (item) =>
    Array.isArray(item.chat_messages) || Boolean(item.uuid && item.name && "chat_messages" in item),
  copilot: isCopilotRow,
  perplexity: ({ entries }) =>
    Array.isArray(entries) && ["query", "query_str"].some((name) => name in asRecord(entries[0])),
};
const DELIVERED_SHAPES = Object.entries(SHAPES_OF_VENDORS) as [ExportVendor, Recognises][];
const LOCAL_SHAPES = Object.entries(LOCAL_READERS).map(
  ([source, { recognises }]) => [source as ExportSource, recognises] as const,
);

export const LIST_NAMES = ["conversations", "threads", "chats"] as const;

/** Exports hold a list of conversations, a list under a name, or one conversation. */
function itemListsIn(document: unknown): Item[][] {
  const content = unwrap(document);
  const named = LIST_NAMES.map((name) => asRecord(content)[name]);
  return [content, ...named, [content]]
    .filter((list) => Array.isArray(list))
    .map((list) => list.filter(isRecord));
}

function findShape(document: unknown, shapes: readonly Shape[]) {
  for (const items of itemListsIn(document))
    for (const [source, recognises] of shapes) if (items.some(recognises)) return { source, items };
  return undefined;
}

/** Older and reworked exports, told by their first conversation. */
function detectByFirstConversation(document: unknown): ExportVendor | undefined {
  const content = unwrap(document);
  const sample = asRecord(Array.isArray(content) ? content[0] : content);
  if (firstText(sample.model).startsWith("deepseek") || sample.source === "deepseek") return "deepseek";
  if (sample.grok_version || sample.grok_model || sample.source === "grok") return "grok";
  if (Array.isArray(sample.conversations)) {
    if (isRecord(sample.account)) return "corvane";
    const { conversation, turns } = asRecord(sample.conversations[0]);
    if (Array.isArray(conversation)) return "grok";
    return Array.isArray(turns) && "message" in asRecord(turns[0]) ? "copilot" : "gemini";
  }
  return (sample.query || sample.question) && sample.answer ? "perplexity" : undefined;
}

/** Taken for another assistant's, the window's export would lose the marks of what is for no vendor. */
const UPLOADED_SHAPES: readonly Shape[] = [...DELIVERED_SHAPES, ["corvane", isWindowConversation]];

export const detectExportVendor = (document: unknown): ExportVendor | null =>
  (findShape(document, UPLOADED_SHAPES)?.source as ExportVendor | undefined) ??
  detectByFirstConversation(document) ??
  null;

/** A damaged conversation must not cost the others. */
function readEach(read: Reader, items: Item[], options: ReadOptions): ImportedConversation[] {
  try {
    return read(items, options);
  } catch {
    if (items.length < 2) return [];
    return items.flatMap((item) => readEach(read, [item], options));
  }
}

/**
 * Reads any export, also those of self-hosted assistants and local tools, past what is damaged in it. Undefined when
 * nobody's shape, or not that of the vendor asked for, is recognised.
 */
export function readExport(
  document: unknown,
  { vendor, ...options }: ReadOptions & { vendor?: ExportSource | undefined } = {},
): { vendor: ExportSource; conversations: ImportedConversation[] } | undefined {
  const shapes = [...DELIVERED_SHAPES, ...LOCAL_SHAPES].filter(([source]) => !vendor || source === vendor);
  const found = findShape(document, shapes);
  const source = found?.source ?? detectByFirstConversation(document);
  if (!source || source === "markdown" || (vendor && source !== vendor)) return undefined;
  const items = found?.items ?? itemListsIn(document)[0] ?? [];
  if (source in EXPORT_READERS)
    return {
      vendor: source,
      conversations: readEach(EXPORT_READERS[source as ExportVendor], items, options),
    };
  const { recognises, read } = LOCAL_READERS[source as keyof typeof LOCAL_READERS];
  return { vendor: source, conversations: read(items.filter(recognises)) };
}
