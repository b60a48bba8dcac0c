/** Searches the words of conversations in this browser, so that the text looked for never reaches the service. */
import type { HistoryListItem } from "#common/api/history.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { openConversationBody } from "../../../lib/history/stored.ts";
import { type HistoryQuery, readConversations } from "../api.ts";
import { loadWholeList } from "./wholeList.ts";

const READ_AT_ONCE = 50;
const TEXT_KEYS = ["content", "text", "value"];

function flatten(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return value.map(flatten).join("\n");
  if (!isRecord(value)) return "";
  return flatten(
    Object.keys(value)
      .filter((key) => TEXT_KEYS.includes(key))
      .map((key) => value[key]),
  );
}

export function conversationMessageText(value: unknown): string {
  if (typeof value === "string") return value;
  const { messages: own, conversation } = asRecord(value);
  const messages = own ?? asRecord(conversation).messages;
  return Array.isArray(messages)
    ? flatten(messages.map((message) => asRecord(message).content ?? message))
    : "";
}

export interface SearchProgress {
  found: HistoryListItem[];
  searched: number;
  total: number;
}

interface ContentSearch {
  query: HistoryQuery;
  matches(text: string): boolean;
  /** What was read already, by conversation and date. It is filled. */
  texts: Map<string, string>;
  isWanted(): boolean;
  onProgress(progress: SearchProgress): void;
}

const keyOf = ({ id, updated_at }: HistoryListItem) => `${updated_at} ${id}`;

/** Adds the texts of those that can be read. */
async function readTexts(hits: readonly HistoryListItem[], texts: Map<string, string>): Promise<void> {
  const byId = new Map(hits.filter((hit) => !texts.has(keyOf(hit))).map((hit) => [hit.id, hit]));
  for (let ids = [...byId.keys()]; ids.length > 0; ) {
    const { conversations, rest } = await readConversations(ids);
    for (const { id, ...stored } of conversations) {
      const body = await openConversationBody(stored).catch(() => undefined);
      const hit = byId.get(id);
      if (hit && body !== undefined) texts.set(keyOf(hit), conversationMessageText(body));
    }
    ids = rest;
  }
}

/** Stops after the group that it reads once `isWanted` says no. An unreadable conversation only adds a notice. */
export async function searchContent({ query, matches, texts, isWanted, onProgress }: ContentSearch) {
  const { hits, complete } = await loadWholeList(query, isWanted);
  const found: HistoryListItem[] = [];
  const unread: HistoryListItem[] = [];

  for (let at = 0; at < hits.length && isWanted(); at += READ_AT_ONCE) {
    onProgress({ found: [...found], searched: at, total: hits.length });
    const group = hits.slice(at, at + READ_AT_ONCE);
    await readTexts(group, texts).catch(() => {});
    for (const hit of group) {
      const text = texts.get(keyOf(hit));
      if (text === undefined) unread.push(hit);
      else if (matches(text)) found.push(hit);
    }
  }

  const failed = unread.filter(({ storage_mode }) => storage_mode !== "e2e").length;
  const notices = [
    failed < unread.length &&
      "Some encrypted conversations could not be searched. Unlock your vault to search all message content.",
    failed > 0 && `${failed} ${failed === 1 ? "conversation" : "conversations"} could not be downloaded.`,
    !complete && "History pagination did not complete; try again.",
  ];
  return { found, notice: notices.filter(Boolean).join(" ") };
}
