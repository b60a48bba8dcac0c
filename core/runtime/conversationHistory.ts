/** The daemon's local history of conversations, in bounded summaries or one bounded conversation. */
import type { Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { asRecord, capList, clampNumber, cutText } from "../shared/normalise.ts";
import { createDriftwellIpcClient, type DaemonReply, type IpcClient } from "./driftwellIpcClient.ts";
import type { SharedHistory } from "./sharedHistory.ts";

type Page = Result<"history.list">;

const MAX_MESSAGES = 500;

/**
 * Used for the rows of a list and for the head of a full conversation, so both show the same
 * defaults. The `||` also replaces an empty text: a title of "" becomes "Untitled conversation". A
 * timestamp that is not a finite number, even one written as a string, gives way to the time of
 * reading.
 */
function summaryOf(value: unknown): Page["conversations"][number] {
  const row = asRecord(value);
  return {
    id: cutText(row.id, 256),
    tool: cutText(row.tool, 64) || "unknown",
    title: cutText(row.title, 200) || "Untitled conversation",
    timestamp: Number.isFinite(row.timestamp) ? (row.timestamp as number) : Date.now(),
    source: cutText(row.source, 32) || "local",
    scope: cutText(row.scope, 32) || "private",
    tier: cutText(row.tier, 32) || "draft",
    excerpt: cutText(row.excerpt, 280),
    messageCount: clampNumber(row.messageCount),
    ...(row.projectId ? { projectId: cutText(row.projectId, 64) } : {}),
  };
}

/**
 * The total may be larger than the list: with 340 in the stats, at most 100 summaries come with a
 * total of 340. Only without a finite number is the list itself counted.
 */
function pageOf({ conversations, stats }: DaemonReply): Page {
  const summaries = capList(conversations, 100, summaryOf);
  const { total } = asRecord(stats);
  return {
    conversations: summaries,
    total: Number.isFinite(total) ? (total as number) : summaries.length,
  };
}

export function createConversationHistoryProvider(
  client: IpcClient = createDriftwellIpcClient(),
  sharedHistory?: Pick<SharedHistory, "remove">,
): Provider<"history", "list" | "search" | "get" | "retract"> {
  return {
    list: async (filter) => pageOf(await client.request("LIST_CONVERSATIONS", filter)),
    search: async (query) => pageOf(await client.request("SEARCH_CONVERSATIONS", query)),
    async get(payload) {
      const reply = await client.request("GET_CONVERSATION", payload);
      const conversation = asRecord(reply.conversation);
      // Kept uncut, because `truncated` compares its full length with the limit: 501 messages give
      // 500 and true, while exactly 500 give true only if the daemon says so.
      const { messages } = conversation;
      return {
        conversation: {
          ...summaryOf(conversation),
          messages: capList(messages, MAX_MESSAGES, (entry) => {
            const { role, content, timestamp } = asRecord(entry);
            return {
              role: cutText(role, 30) || "unknown",
              content: cutText(content, 100_000),
              ...(timestamp ? { timestamp: cutText(timestamp, 50) } : {}),
            };
          }),
          truncated:
            conversation.truncated === true || (Array.isArray(messages) && messages.length > MAX_MESSAGES),
        },
      };
    },
    async retract(payload) {
      const { retracted } = await client.request("RETRACT_CONVERSATION", payload);
      // Runs once the daemon has answered, whatever `retracted` says; a request that rejects
      // leaves the shared copy alone. If this removal fails, the whole call rejects.
      await sharedHistory?.remove(payload);
      return { retracted: retracted === true };
    },
  };
}
