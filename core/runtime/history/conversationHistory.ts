/** The daemon's local history of conversations, in bounded summaries or one bounded conversation. */

import { CONVERSATION_DELETED, isAccountCopy, RECORDING_TOOL } from "#common/desktopChats.ts";
import { asRecord, clampNumber } from "#common/normalise.ts";
import { mapYielding } from "#node/yielder.ts";
import { historyDetail, historySummary, LONGEST_MESSAGE } from "../../bridge/contract/shapes.ts";
import type { Payload, Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { ReplyOf, Unread } from "../daemonCommands.ts";
import { createDriftwellIpcClient, type IpcClient, keepCode } from "../driftwellIpcClient.ts";
import { readReply, readShape } from "../readReply.ts";
import { createSearch, type PrivateConversation } from "./privateConversations.ts";
import type { SharedHistory } from "./sharedHistory.ts";

type Page = Result<"history.list">;

const MAX_MESSAGES = 500;
/**
 * The length of a merged page when the caller gives no limit of its own.
 */
const PAGE = 100;
const UPLOAD_TIMEOUT_MS = 120_000;
/** The account is asked first whether a team requires the conversation. */
const RETRACT_TIMEOUT_MS = 10_000;

/**
 * Stands in for fields that an entry lacks or has in a wrong form. Daemon replies and private
 * conversations both pass through it, so they look alike in one list.
 */
const SUMMARY = {
  tool: "unknown",
  title: "Untitled conversation",
  // Any finite number is kept, even a negative one; a missing timestamp, NaN or a text becomes the
  // present time, which puts such an entry near the top of the list.
  timestamp: (given: unknown) => (Number.isFinite(given) ? (given as number) : Date.now()),
  source: "local",
  scope: "private",
  tier: "draft",
};

/**
 * Has to see the messages as they came, since shaping shortens them and would hide the cut. 500
 * messages are whole and 501 are not; one message longer than the limit is enough as well.
 */
const isCut = (messages: readonly unknown[]) =>
  messages.length > MAX_MESSAGES ||
  messages.some((message) => String(asRecord(message).content).length > LONGEST_MESSAGE);

function pageOf({ conversations, stats, tools }: Unread<ReplyOf<"LIST_CONVERSATIONS">>): Page {
  // The total is taken from the stats and not from the page, because the page is bounded: 150
  // conversations in the daemon give 100 entries and a total of 150. Without a finite total the
  // length of the page has to do.
  const page = readReply("history.list", { conversations, tools }, { conversations: SUMMARY });
  const total = stats?.total;
  const others = clampNumber(stats?.others);
  return {
    ...page,
    total: Number.isFinite(total) ? (total as number) : page.conversations.length,
    ...(others > 0 && { others }),
  };
}

type Place = Pick<Page["conversations"][number], "id" | "timestamp">;

/** The order of the list: the latest first, and by id where two have the same time. */
const isBehind = (one: Place, other: Place) =>
  one.timestamp < other.timestamp || (one.timestamp === other.timestamp && one.id > other.id);

/**
 * Without a shared history the provider serves the daemon's conversations alone: none are added,
 * marked or removed on the private side.
 */
export function createConversationHistoryProvider(
  // A search through the texts of many years takes seconds.
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
  sharedHistory?: Pick<SharedHistory, "checkRemovable" | "remove" | "privateConversations" | "listShared">,
): Provider<"history", "list" | "search" | "get" | "retract" | "upload"> {
  /** A vault that can't be opened hides no other conversation: the answer is then undefined. */
  const readPrivate = async () =>
    sharedHistory ? sharedHistory.privateConversations().catch(() => undefined) : [];

  /** Marks those that paired devices get too. A vault that can't be opened now holds most of the window's own. */
  async function markShared<Item extends { id: string; tool: string }>(items: Item[]): Promise<Item[]> {
    if (!sharedHistory) return items;
    // A failure gives undefined and not an empty set. An empty set is an answer, that nothing is
    // shared, while undefined lets the check below go by the tool and the form of the id.
    const shared = await sharedHistory.listShared().catch(() => undefined);
    const isShared = ({ id, tool }: Item) =>
      shared?.has(id) ?? (tool === RECORDING_TOOL && !isAccountCopy(id));
    return items.map((item) => (isShared(item) ? { ...item, shared: true } : item));
  }

  // Merges one page of the daemon with the private conversations that pass the same filters, then
  // sorts and cuts the whole. The daemon has already filtered its part, so tool, source, from and
  // after are applied here to the private part only.
  async function withPrivate(
    { conversations, total, tools, others: othersHere = 0 }: Page,
    { limit = PAGE, tool, source, from = 0, after, withOthers }: Payload<"history.list">,
    fits: (conversation: PrivateConversation) => boolean = () => true,
  ): Promise<Page> {
    const stored = await readPrivate();
    // Stays undefined when the reply names no tools. The private ones are added before any filter,
    // so a choice of tool does not shrink the list to choose from.
    const known = tools && {
      tools: [...new Set([...tools, ...(stored ?? []).map((one) => one.tool)])].sort(),
    };
    const listed = (stored ?? []).filter(({ isOthers }) => withOthers || !isOthers);
    // Both sides add up: with 2 left out by the daemon, and 5 stored here of which 4 are listed,
    // the answer says 3.
    const others = othersHere + (stored ?? []).length - listed.length;
    const leftOut = others > 0 && { others };
    // The vault could not be opened. The daemon's page still goes out, and locked tells the window
    // that private conversations may be absent from it.
    if (!stored)
      return { conversations: conversations.slice(0, limit), total, ...known, ...leftOut, locked: true };
    const candidates = listed.filter(
      (one) => (!tool || one.tool === tool) && (!source || one.source === source),
    );
    // A search reads every word of them, in the process that serves the window.
    const isFitting = await mapYielding(candidates, fits);
    // The results are matched by position, so the candidates must not be filtered or sorted
    // between the search and this step. The time is compared after shaping, when each entry has a
    // finite timestamp.
    const own = candidates
      .filter((_, at) => isFitting[at])
      .map((one) => readShape(historySummary, one, SUMMARY))
      .filter(({ timestamp }) => timestamp >= from);
    // The place where the last page ended holds back private entries that were already given. The
    // total below counts them all the same, so it does not shrink from page to page.
    const all = [...conversations, ...own.filter((one) => !after || isBehind(one, after))].sort((a, b) =>
      isBehind(a, b) ? 1 : -1,
    );
    return {
      conversations: await markShared(all.slice(0, limit)),
      total: total + own.length,
      ...known,
      ...leftOut,
    };
  }

  return {
    list: async (filter) => withPrivate(pageOf(await client.request("LIST_CONVERSATIONS", filter)), filter),
    search: async (query) =>
      withPrivate(
        pageOf(await client.request("SEARCH_CONVERSATIONS", query)),
        query,
        createSearch(query.query),
      ),
    async get(payload) {
      // A private conversation is looked up first, and the daemon is asked only if none has this
      // id. If the vault can't be opened, the daemon is asked too.
      const own = (await readPrivate())?.find(({ id }) => id === payload.id);
      const isCutHere = own !== undefined && own.messages.length > MAX_MESSAGES;
      const read = () => client.request("GET_CONVERSATION", payload).catch(keepCode([CONVERSATION_DELETED]));
      // Shaping keeps the beginning of a long conversation, so the newest 500 are taken
      // beforehand: of 620 messages, those from the 121st on. They no longer exceed the limit,
      // hence the mark is set by hand.
      const conversation =
        isCutHere && payload.newest
          ? { ...own, messages: own.messages.slice(-MAX_MESSAGES), truncated: true }
          : (own ?? (await read()).conversation);
      const detail = readShape(historyDetail, conversation, {
        ...SUMMARY,
        messages: { role: "unknown" },
        // A mark that is already there stays; otherwise the messages are measured before they are
        // shortened.
        truncated: (truncated, { messages }) =>
          truncated === true || (Array.isArray(messages) && isCut(messages)),
      });
      const [marked = detail] = await markShared([detail]);
      return { conversation: marked };
    },
    async upload() {
      await client.request("UPLOAD_CONVERSATIONS", {}, UPLOAD_TIMEOUT_MS);
      return {};
    },
    async retract(payload) {
      // Comes before the request, so that a refusal here leaves the daemon's copy in place too.
      await sharedHistory?.checkRemovable(payload);
      const { retracted } = await client.request("RETRACT_CONVERSATION", payload, RETRACT_TIMEOUT_MS);
      const more = (await sharedHistory?.remove(payload)) ?? 0;
      // Removal on either side counts as success, since a conversation may exist in only one of
      // them.
      return { retracted: retracted === true || more > 0 };
    },
  };
}
