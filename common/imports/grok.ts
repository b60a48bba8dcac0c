/** The two forms of a Grok export: from its own site, and inside an archive from X. */
import { asRecord, parseJson } from "../normalise.ts";

/** A time is an ISO text, or a database object that holds milliseconds. */
export function grokTime(value: unknown): string | undefined {
  if (typeof value === "string") return value;
  const { $date } = asRecord(value);
  if (typeof $date === "string") return $date;
  const date = new Date(Number(asRecord($date).$numberLong ?? $date ?? Number.NaN));
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

/** The JSON that a script file of an X archive assigns. The script is never run. */
export const parseAssignedJson = (script: string): unknown =>
  parseJson(script.slice(script.indexOf("=") + 1).replace(/;\s*$/, ""));

/** The items of an X archive by their chat, in file order: a question and its answer have the same time. */
export function groupGrokChatItems(items: readonly unknown[]) {
  const chats = new Map<
    string,
    { role: "user" | "assistant"; content: string; time: string | undefined }[]
  >();
  for (const item of items) {
    const { chatId, createdAt, sender, message } = asRecord(asRecord(item).grokChatItem);
    if (chatId == null) continue;
    const messages = chats.get(String(chatId)) ?? [];
    chats.set(String(chatId), messages);
    messages.push({
      role: asRecord(sender).name === "User" ? "user" : "assistant",
      content: typeof message === "string" ? message : "",
      time: grokTime(createdAt),
    });
  }
  return chats;
}
