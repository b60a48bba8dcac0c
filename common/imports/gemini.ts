/** Gemini's export is a list of activities, each a prompt with its answer as HTML. It has no conversations. */
import { asRecord, cutText } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationOfTimedMessages,
  conversationsIn,
  type ImportedConversation,
  type Item,
  itemsOf,
  joinTexts,
  OPENING_LENGTH,
} from "./conversation.ts";
import { htmlToText } from "./htmlToText.ts";

/**
 * The trailing space belongs to the prefix, so cutting by its length turns "Prompted Hello" into
 * "Hello".
 */
const PROMPT_PREFIX = "Prompted ";

export function isGeminiActivity(item: unknown): boolean {
  const { time, header } = asRecord(item);
  // One match is enough for `parseGeminiExport` to read the whole list as activities, so both a
  // time and the header are required.
  return time != null && cutText(header, 200).includes("Gemini");
}

/** Feedback and canvas records are left out. In other languages the title's prefix differs and stays. */
function readActivity(item: Item): ImportedConversation[] {
  const { title, time: given, safeHtmlItem } = item;
  const text = typeof title === "string" ? title : "";
  const prompted = text.startsWith(PROMPT_PREFIX);
  // Without the prefix, an item still counts when it has `safeHtmlItem`; its whole title is then
  // taken as the prompt.
  if (!isGeminiActivity(item) || !(prompted || safeHtmlItem)) return [];
  const prompt = prompted ? text.slice(PROMPT_PREFIX.length) : text;
  const answers = (Array.isArray(safeHtmlItem) ? safeHtmlItem : []).map((part) =>
    htmlToText(String(asRecord(part).html ?? "")),
  );
  const time = String(given);
  // Question and answer share one time, which also becomes the conversation's start and end. A
  // blank side is dropped by `buildMessage`, so a prompt without an answer gives a single message.
  return [
    conversationOfTimedMessages("gemini", { title: prompt.slice(0, OPENING_LENGTH) }, [
      { role: "user", content: prompt, time },
      { role: "assistant", content: answers.filter(Boolean).join("\n\n"), time },
    ]),
  ];
}

/**
 * List parts are joined without a separator, and those that are not strings are skipped: ["a", {},
 * "b"] gives "ab". A lone object or null gives "".
 */
function partsText(value: unknown): string {
  if (Array.isArray(value)) return joinTexts(value);
  return ["string", "number", "boolean"].includes(typeof value) ? String(value) : "";
}

export function parseGeminiExport(document: unknown): ImportedConversation[] {
  const items = conversationsIn(document, "conversations");
  if (items.some(isGeminiActivity)) return items.flatMap(readActivity);
  return items.map((item) =>
    conversationOf("gemini", {
      title: item.title,
      created: item.createTime,
      updated: item.updateTime,
      messages: itemsOf(item.messages ?? item.turns).flatMap((message) =>
        buildMessage(
          message.role === "user",
          partsText(message.parts ?? message.content),
          message.createTime,
        ),
      ),
    }),
  );
}
