/** The bell's state: the unread count and the latest notifications, kept current by the stream. */
import { createStore } from "zustand";
import { createLatestOnly } from "../../../lib/latestOnly.ts";
import {
  countUnreadNotifications,
  listNotifications,
  markNotificationsRead,
  type NotificationItem,
} from "../api.ts";
import { joinSharedStream } from "./stream.ts";

const KEPT_ITEMS = 20;
const FIRST_ITEMS = 10;
/** How many times as many "Show earlier" brings. */
const MORE = 10;

interface InboxState {
  unread: number;
  /** Newest first. */
  items: NotificationItem[];
  hasEarlier: boolean;
  status: "idle" | "loading" | "ready" | "error";
}

export type Inbox = ReturnType<typeof createInbox>;

export function createInbox() {
  const store = createStore<InboxState>()(() => ({
    unread: 0,
    items: [],
    hasEarlier: false,
    status: "idle",
  }));
  const [counts, loads] = [createLatestOnly(), createLatestOnly()];
  let stream: ReturnType<typeof joinSharedStream> | undefined;
  let counting = false;
  let isLoading = false;
  let arrivedDuringLoad: NotificationItem[] = [];
  let limit = FIRST_ITEMS;

  async function recount(): Promise<void> {
    const isNewest = counts.begin();
    counting = true;
    const unread = await countUnreadNotifications().catch(() => null);
    if (!isNewest()) return;
    counting = false;
    if (unread !== null) store.setState({ unread });
  }

  function receive(item: NotificationItem): void {
    if (isLoading) arrivedDuringLoad.unshift(item);
    store.setState(({ unread, items }) => ({
      unread: unread + 1,
      items: [item, ...items].slice(0, Math.max(KEPT_ITEMS, items.length)),
    }));
    // A count that is on its way may or may not hold this one.
    if (counting) void recount();
  }

  async function load(): Promise<void> {
    limit = FIRST_ITEMS;
    store.setState({ status: "loading" });
    await list();
  }

  /** The ones that are listed already stay on the screen. */
  async function loadEarlier(): Promise<void> {
    limit *= MORE;
    await list();
  }

  async function list(): Promise<void> {
    const isNewest = loads.begin();
    arrivedDuringLoad = [];
    isLoading = true;
    const listed = await listNotifications(limit).catch(() => null);
    if (!isNewest()) return;
    isLoading = false;
    if (!listed) return store.setState({ status: "error" });
    const older = listed.filter(({ id }) => !arrivedDuringLoad.some((arrived) => arrived.id === id));
    const items = [...arrivedDuringLoad, ...older];
    const hasEarlier = listed.length === limit;
    store.setState({ items, hasEarlier, status: "ready", ...(items.length === 0 && { unread: 0 }) });
  }

  /** Marks one notification as read, or without an id all of them. */
  async function markRead(id?: string): Promise<void> {
    store.setState(({ unread, items }) => ({
      unread: id ? Math.max(0, unread - 1) : 0,
      items: items.map((item) => (!id || item.id === id ? { ...item, read: true } : item)),
    }));
    await markNotificationsRead(id ? { ids: [id] } : { all: true }).catch(() => {});
    stream?.tellOtherTabs({ type: "recount" });
    await recount();
  }

  /** Listens until the returned function is called. */
  function connect(accountId: string): () => void {
    void recount();
    stream = joinSharedStream(accountId, (message) =>
      message.type === "notification" ? receive(message.item) : void recount(),
    );
    return stream.leave;
  }

  return { store, connect, load, loadEarlier, markRead };
}
