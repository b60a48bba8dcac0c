/** The daemon's local history of conversations, in bounded summaries or one bounded conversation. */

import { asRecord, capList, clampNumber, cutText, textList } from "#common/normalise.ts";
import type { Payload, Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type DaemonReply, type IpcClient } from "../driftwellIpcClient.ts";
import { matches, type PrivateConversation } from "./privateConversations.ts";
import type { SharedHistory } from "./sharedHistory.ts";

type Page = Result<"history.list">;

const MAX_MESSAGES = 500;
const MAX_CONTENT = 100_000;
const PAGE = 100;
const UPLOAD_TIMEOUT_MS = 120_000;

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

const isCut = (messages: readonly unknown[]) =>
  messages.length > MAX_MESSAGES ||
  messages.some((message) => String(asRecord(message).content).length > MAX_CONTENT);

function pageOf({ conversations, stats, tools }: DaemonReply): Page {
  const summaries = capList(conversations, PAGE, summaryOf);
  const { total } = asRecord(stats);
  return {
    conversations: summaries,
    total: Number.isFinite(total) ? (total as number) : summaries.length,
    ...(Array.isArray(tools) && { tools: textList(tools, 200, 64) }),
  };
}

type Place = Pick<Page["conversations"][number], "id" | "timestamp">;

/** The order of the list: the latest first, and by id where two have the same time. */
const isBehind = (one: Place, other: Place) =>
  one.timestamp < other.timestamp || (one.timestamp === other.timestamp && one.id > other.id);

export function createConversationHistoryProvider(
  client: IpcClient = createDriftwellIpcClient(),
  sharedHistory?: Pick<SharedHistory, "checkRemovable" | "remove" | "privateConversations">,
): Provider<"history", "list" | "search" | "get" | "retract" | "upload"> {
  /** A vault that can't be opened hides no other conversation: the answer is then undefined. */
  const readPrivate = async () =>
    sharedHistory ? sharedHistory.privateConversations().catch(() => undefined) : [];

  async function withPrivate(
    { conversations, total, tools }: Page,
    { limit = PAGE, tool, source, from = 0, after }: Payload<"history.list">,
    fits: (conversation: PrivateConversation) => boolean = () => true,
  ): Promise<Page> {
    const stored = await readPrivate();
    const known = tools && {
      tools: [...new Set([...tools, ...(stored ?? []).map((one) => one.tool)])].sort(),
    };
    if (!stored) return { conversations: conversations.slice(0, limit), total, ...known, locked: true };
    const own = stored
      .filter((one) => fits(one) && (!tool || one.tool === tool) && (!source || one.source === source))
      .map(summaryOf)
      .filter(({ timestamp }) => timestamp >= from);
    const all = [...conversations, ...own.filter((one) => !after || isBehind(one, after))].sort((a, b) =>
      isBehind(a, b) ? 1 : -1,
    );
    return { conversations: all.slice(0, limit), total: total + own.length, ...known };
  }

  return {
    list: async (filter) => withPrivate(pageOf(await client.request("LIST_CONVERSATIONS", filter)), filter),
    search: async (query) =>
      withPrivate(pageOf(await client.request("SEARCH_CONVERSATIONS", query)), query, (one) =>
        matches(one, query.query),
      ),
    async get(payload) {
      const own = (await readPrivate())?.find(({ id }) => id === payload.id);
      const conversation = own
        ? asRecord(own)
        : asRecord((await client.request("GET_CONVERSATION", payload)).conversation);
      const { messages } = conversation;
      return {
        conversation: {
          ...summaryOf(conversation),
          messages: capList(messages, MAX_MESSAGES, (entry) => {
            const { role, content, timestamp } = asRecord(entry);
            return {
              role: cutText(role, 30) || "unknown",
              content: cutText(content, MAX_CONTENT),
              ...(timestamp ? { timestamp: cutText(timestamp, 50) } : {}),
            };
          }),
          truncated: conversation.truncated === true || (Array.isArray(messages) && isCut(messages)),
        },
      };
    },
    async upload() {
      await client.request("UPLOAD_CONVERSATIONS", {}, UPLOAD_TIMEOUT_MS);
      return {};
    },
    async retract(payload) {
      await sharedHistory?.checkRemovable(payload);
      const { retracted } = await client.request("RETRACT_CONVERSATION", payload);
      const more = (await sharedHistory?.remove(payload)) ?? 0;
      return { retracted: retracted === true || more > 0 };
    },
  };
}
