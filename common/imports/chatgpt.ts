/** ChatGPT's export: a list of conversations, each a tree of messages. */
import { asRecord, parseJson } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationsIn,
  fromEpochSeconds,
  type ImportedConversation,
  type ImportedMessage,
  type Item,
  nodesOf,
  type ReadOptions,
} from "./conversation.ts";
import { messagesInOrder } from "./messageTree.ts";

/** Citations, named things and links are spans of private-use marks, with U+E202 between their fields. */
const SPAN = /\uE200([^\uE200\uE201]*)\uE201/g;
const STRAY_MARKS = /[\uE200-\uE206]/g;

function spanText(span: string): string {
  const [kind, first = "", second] = span.split("\uE202");
  if (kind === "url" && second) return /^https?:\/\//i.test(second) ? `[${first}](${second})` : first;
  // Of a product too, which is a "product_entity".
  const entity = kind?.endsWith("entity") ? parseJson(first) : undefined;
  return Array.isArray(entity) && typeof entity[1] === "string" ? entity[1] : "";
}

const resolveMarks = (text: string): string =>
  text.replace(SPAN, (_, span: string) => spanText(span)).replace(STRAY_MARKS, "");

/** Spoken messages keep their words in an object; pictures have none. */
function partText(part: unknown): string {
  const text = typeof part === "string" ? part : asRecord(part).text;
  return typeof text === "string" ? text : "";
}

function writtenText(message: Item): string {
  const { parts, text } = asRecord(message.content);
  return (Array.isArray(parts) && parts.map(partText).join("")) || (typeof text === "string" ? text : "");
}

const CANVAS: readonly unknown[] = ["canmore.create_textdoc", "canmore.update_textdoc"];

/** A canvas document as it was begun, or what a later change has written: mostly all of it anew. */
function canvasText(message: Item): string {
  const { content, updates } = asRecord(parseJson(writtenText(message)));
  const written = Array.isArray(updates) ? updates.map((update) => asRecord(update).replacement) : [content];
  return written.filter((text) => typeof text === "string").join("\n\n");
}

/** As the user saw it: empty for a hidden message and one addressed to a tool, except the user's canvas document. */
function shownText(message: Item): string {
  if (CANVAS.includes(message.recipient)) return canvasText(message);
  if (message.recipient != null && message.recipient !== "all") return "";
  if (asRecord(message.metadata).is_visually_hidden_from_conversation === true) return "";
  const { parts } = asRecord(message.content);
  return Array.isArray(parts) ? resolveMarks(parts.map(partText).join("")) : "";
}

function readMessage(message: Item): ImportedMessage[] {
  const { role } = asRecord(message.author);
  const { parts } = asRecord(message.content);
  if (role !== "user" && role !== "assistant") return [];
  if (parts && !Array.isArray(parts)) throw new TypeError("A message's parts are not a list.");
  return buildMessage(role === "user", shownText(message), fromEpochSeconds(message.create_time));
}

/** ChatGPT notes down what it wants to remember in messages to its tool "bio". */
function notesIn(mapping: unknown): string[] {
  const notes = [...nodesOf(mapping).values()]
    .map(({ message }) => asRecord(message))
    .filter(({ recipient }) => recipient === "bio")
    .map((message) => writtenText(message).trim());
  return [...new Set(notes)].filter(Boolean);
}

export const parseChatGptExport = (document: unknown, options?: ReadOptions): ImportedConversation[] =>
  conversationsIn(document, "conversations").map((item) =>
    conversationOf("chatgpt", {
      id: item.id ?? item.conversation_id,
      title: item.title,
      created: fromEpochSeconds(item.create_time),
      updated: fromEpochSeconds(item.update_time),
      messages: messagesInOrder(item, ({ create_time }) => Number(create_time), options).flatMap(readMessage),
      notes: notesIn(item.mapping),
    }),
  );
