/** Searches the words of conversations in this browser, so that the text looked for never reaches the service. */
import type { HistoryListItem } from "#common/api/history.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { fetchStoredConversation, openConversationBody } from "../../../lib/history/stored.ts";
import { type HistoryQuery, searchHistory } from "../api.ts";

const DOWNLOADS_AT_ONCE = 6;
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

async function listEveryHit(query: HistoryQuery, isWanted: () => boolean) {
  const hits: HistoryListItem[] = [];
  const seen = new Set<string>();
  let cursor: string | undefined;
  do {
    if (cursor) seen.add(cursor);
    const page = await searchHistory({ ...query, cursor });
    hits.push(...page.hits);
    cursor = page.cursor || undefined;
  } while (cursor && !seen.has(cursor) && isWanted());
  return { hits, complete: !cursor };
}

/** Stops within one group of downloads once `isWanted` says no. One unreadable conversation only adds a notice. */
export async function searchContent(
  query: HistoryQuery,
  matches: (text: string) => boolean,
  isWanted: () => boolean,
) {
  const { hits, complete } = await listEveryHit(query, isWanted);
  const found: HistoryListItem[] = [];
  const unread: HistoryListItem[] = [];
  const test = async ({ id }: HistoryListItem) =>
    matches(conversationMessageText(await openConversationBody(await fetchStoredConversation(id))));

  for (let at = 0; at < hits.length && isWanted(); at += DOWNLOADS_AT_ONCE) {
    const group = hits.slice(at, at + DOWNLOADS_AT_ONCE);
    const outcomes = await Promise.all(group.map((hit) => test(hit).catch(() => undefined)));
    found.push(...group.filter((_, index) => outcomes[index]));
    unread.push(...group.filter((_, index) => outcomes[index] === undefined));
  }

  const failed = unread.filter(({ storage_mode }) => storage_mode !== "e2e").length;
  const notices = [
    failed < unread.length &&
      "Some encrypted conversations could not be searched. Unlock your vault to search all message content.",
    failed > 0 && `${failed} ${failed === 1 ? "conversation" : "conversations"} could not be downloaded.`,
    !complete && "History pagination did not complete; try again.",
  ];
  return { searched: hits, found, notice: notices.filter(Boolean).join(" ") };
}
