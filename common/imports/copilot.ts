/** Copilot's activity history, a CSV file with the columns Conversation, Time, Author and Message; also as JSON. */
import { asRecord, cutText } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationOfTimedMessages,
  conversationsIn,
  firstText,
  type ImportedConversation,
  itemsOf,
} from "./conversation.ts";

/** The position after a quoted field that opens at `start`; a doubled quote stays inside it. */
function endOfQuoted(text: string, start: number): number {
  let quote = text.indexOf('"', start + 1);
  while (quote !== -1 && text[quote + 1] === '"') quote = text.indexOf('"', quote + 2);
  if (quote === -1) throw new Error("CSV parse error");
  return quote + 1;
}

/** The rows of a CSV text by RFC 4180, each keyed by the first row's names. */
export function parseCsv(source: string): Record<string, string>[] {
  const text = source.replace(/^\uFEFF/, "");
  const separator = /,|\r\n|\n|\r|$/g;
  const rows: string[][] = [[]];
  for (let at = 0; at < text.length; ) {
    const quoted = text[at] === '"';
    const afterQuotes = quoted ? endOfQuoted(text, at) : at;
    separator.lastIndex = afterQuotes;
    const found = separator.exec(text) as RegExpExecArray;
    rows
      .at(-1)
      ?.push(
        quoted ? text.slice(at + 1, afterQuotes - 1).replaceAll('""', '"') : text.slice(at, found.index),
      );
    if (found[0] !== ",") rows.push([]);
    at = found.index + found[0].length;
  }
  const [names = [], ...filled] = rows.filter((row) => row.some(Boolean));
  return filled.map((row) => Object.fromEntries(names.map((name, column) => [name, row[column] ?? ""])));
}

export const isCopilotRow = (row: unknown): boolean =>
  ["Conversation", "Author", "Message"].every((column) => column in asRecord(row));

/** The rows by their conversation's title. They come newest first, and an answer often has its question's time. */
function groupRows(rows: readonly unknown[]) {
  const conversations = new Map<string, { role: "user" | "assistant"; content: string; time: string }[]>();
  const oldestFirst = rows
    .map(asRecord)
    .map((row) => ({ row, at: Date.parse(cutText(row.Time, 64)) || 0 }))
    .reverse()
    .sort((a, b) => a.at - b.at);
  for (const { row } of oldestFirst) {
    const title = String(row.Conversation ?? "");
    const messages = conversations.get(title) ?? [];
    conversations.set(title, messages);
    messages.push({
      role: /^(?:human|user)$/i.test(String(row.Author)) ? "user" : "assistant",
      content: String(row.Message ?? ""),
      time: cutText(row.Time, 64),
    });
  }
  return conversations;
}

export function parseCopilotExport(document: unknown): ImportedConversation[] {
  const items = conversationsIn(document, "conversations");
  if (isCopilotRow(items[0]))
    return [...groupRows(items)].map(([title, messages]) =>
      conversationOfTimedMessages("copilot", { title: title || null }, messages),
    );
  return items.map((item) =>
    conversationOf("copilot", {
      title: item.title ?? item.name,
      created: item.created_at ?? item.timestamp,
      updated: item.updated_at ?? item.timestamp,
      messages: itemsOf(item.turns ?? item.messages).flatMap((message) =>
        buildMessage(
          message.role === "user" || message.role === "human",
          firstText(message.message, message.content, message.text),
          message.timestamp ?? message.created_at,
        ),
      ),
    }),
  );
}
