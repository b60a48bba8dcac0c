/** The words of one message in a ChatGPT export, as its user saw them. */
import { asRecord, parseJson } from "../normalise.ts";

/** Citations, named things and links are spans of private-use marks, with U+E202 between their fields. */
const SPAN = /\uE200([^\uE200\uE201]*)\uE201/g;
const STRAY_MARKS = /[\uE200-\uE206]/g;

function spanText(span: string): string {
  const [kind, first = "", second] = span.split("\uE202");
  if (kind === "url") return second && /^https?:\/\//i.test(second) ? `[${first}](${second})` : "";
  const entity = kind === "entity" ? parseJson(first) : undefined;
  return Array.isArray(entity) && typeof entity[1] === "string" ? entity[1] : "";
}

const resolveChatGptMarks = (text: string): string =>
  text.replace(SPAN, (_, span: string) => spanText(span)).replace(STRAY_MARKS, "");

/** Spoken messages keep their words in an object; pictures have none. */
function partText(part: unknown): string {
  const text = typeof part === "string" ? part : asRecord(part).text;
  return typeof text === "string" ? text : "";
}

/** Empty for a hidden message and for one addressed to a tool, except the user's own canvas document. */
export function chatGptMessageText(message: Record<string, unknown>): string {
  const { parts, text: code } = asRecord(message.content);
  const text = Array.isArray(parts) ? parts.map(partText).join("") : "";
  if (message.recipient === "canmore.create_textdoc") {
    const { content } = asRecord(parseJson(text || (typeof code === "string" ? code : "")));
    return typeof content === "string" ? content : "";
  }
  if (message.recipient != null && message.recipient !== "all") return "";
  if (asRecord(message.metadata).is_visually_hidden_from_conversation === true) return "";
  return resolveChatGptMarks(text);
}
