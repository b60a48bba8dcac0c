/** Tells from an export's shape which assistant made it. */
import { isCopilotRow } from "#common/imports/copilot.ts";
import { hasFragments } from "#common/imports/deepseek.ts";
import { isGeminiActivity } from "#common/imports/gemini.ts";
import { asRecord } from "#common/normalise.ts";
import type { ExportVendor } from "./readers.ts";
import { firstText, unwrap } from "./shapes.ts";

/** The shapes that vendors deliver today. They are tried first: the general rules would take them for others. */
function detectDeliveredShape(items: readonly unknown[]): ExportVendor | null {
  // Except for the tests that go over several items, the first item speaks for the whole export.
  // Its first conversation, if it holds a list of them, tells grok by its responses and perplexity
  // by its entries.
  const sample = asRecord(items[0]);
  const first = asRecord(Array.isArray(sample.conversations) ? sample.conversations[0] : null);
  // An activity may stand anywhere in the list, so one match among all the items is enough.
  if (items.some(isGeminiActivity)) return "gemini";
  if (first.responses || sample.grokChatItem) return "grok";
  // The first conversation may be an empty one, without any fragment.
  if (items.slice(0, 20).some((item) => hasFragments(asRecord(item).mapping))) return "deepseek";
  if (isCopilotRow(sample)) return "copilot";
  return first.entries ? "perplexity" : null;
}

/**
 * Gemini is what remains when nothing else fits: a conversation list under `conversation` means
 * grok, { turns: [{ message }] } means copilot, and turns without a message mean gemini.
 */
function detectByFirstConversation(conversation: unknown): ExportVendor {
  const { conversation: messages, turns } = asRecord(conversation);
  if (Array.isArray(messages)) return "grok";
  return Array.isArray(turns) && "message" in asRecord(turns[0]) ? "copilot" : "gemini";
}

/**
 * A single object is treated as a list of one. The first rule that matches wins, so their order
 * matters: a deepseek export also has a mapping and must be told by its fragments before a mapping
 * is taken for chatgpt. Null means that no rule matched.
 */
export function detectExportVendor(document: unknown): ExportVendor | null {
  const content = unwrap(document);
  const items = Array.isArray(content) ? content : [content];
  const delivered = detectDeliveredShape(items);
  if (delivered) return delivered;

  const sample = asRecord(items[0]);
  if (sample.mapping) return "chatgpt";
  if (sample.chat_messages || (sample.uuid && sample.name && "chat_messages" in sample)) return "claude";
  if (firstText(sample.model).startsWith("deepseek") || sample.source === "deepseek") return "deepseek";
  if (sample.grok_version || sample.grok_model || sample.source === "grok") return "grok";
  if (Array.isArray(sample.conversations)) return detectByFirstConversation(sample.conversations[0]);
  return (sample.query || sample.question) && sample.answer ? "perplexity" : null;
}
