/**
 * The conversations of an account with end-to-end encryption, with the titles and dates that only this browser can
 * read. The service keeps these encrypted beside each conversation, so the whole list is read here, searched here, and
 * kept while the tab is open; afterwards only what has changed is fetched.
 */
import type { HistoryDelta, HistoryListItem, historyApi } from "#common/api/history.ts";
import { asRecord, cutText, dateText } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import { ENCRYPTION_KEY_CHANGED, getEncryptionKey, restoreEncryptionKey } from "../crypto/contentKey.ts";
import { authStore, onSignOut } from "../stores/auth.ts";
import { announceConversationsChanged } from "./changes.ts";
import type { ConversationRecord } from "./record.ts";
import { openConversationBody } from "./stored.ts";

export type PrivateListItem = HistoryListItem & { project_id: string | null };

const call = clientFor<typeof historyApi>();
const PAGE = 500;
const READ_AT_ONCE = 50;
/** Heads are filled up to a multiple of this, so that their length does not tell a title's. */
const HEAD_STEP = 128;

export const hasPrivateList = (): boolean => authStore.getState().user?.encryption_mode === "private";

/** What a list shows of a conversation, encrypted like the conversation. */
export async function sealHead(record: Partial<ConversationRecord>): Promise<string | undefined> {
  const key = getEncryptionKey();
  if (!key) return undefined;
  const head = JSON.stringify({
    title: record.title?.slice(0, 500) ?? null,
    updated_at: record.updated_at ?? record.created_at,
  });
  return encryptBlob(key, head.padEnd(Math.ceil(head.length / HEAD_STEP) * HEAD_STEP));
}

const withHead = (item: PrivateListItem, head: unknown): PrivateListItem => {
  const { title, updated_at, created_at } = asRecord(head);
  return {
    ...item,
    title: cutText(title, 500) || "Untitled conversation",
    updated_at: dateText(updated_at) ?? dateText(created_at) ?? item.updated_at,
  };
};

interface List {
  readonly items: Map<string, PrivateListItem>;
  cursor: number;
  /** Uploaded without a head that opens, for example by an earlier version. */
  readonly headless: Set<string>;
  update: Promise<void>;
  reading: boolean;
  /** The first reading of the whole list has ended, well or not. */
  hasEnded: boolean;
}
const emptyList = (): List => ({
  items: new Map(),
  cursor: 0,
  headless: new Set(),
  update: Promise.resolve(),
  reading: false,
  hasEnded: false,
});
let list = emptyList();

const forget = () => {
  list = emptyList();
};
onSignOut(forget);
window.addEventListener(ENCRYPTION_KEY_CHANGED, forget);

async function openItem(own: List, item: PrivateListItem): Promise<PrivateListItem> {
  own.headless.delete(item.id);
  const key = getEncryptionKey();
  if (item.storage_mode !== "e2e" || item.earlier_salt || !key) return item;
  try {
    return withHead(item, await decryptBlob(key, item.sealed_head ?? ""));
  } catch {
    own.headless.add(item.id);
    return item;
  }
}

async function fetchChanges(own: List): Promise<void> {
  await restoreEncryptionKey();
  for (let more = true; more; ) {
    const query = { since: own.cursor, limit: PAGE, heads: "only" } as const;
    const page = (await call("GET /v1/sync/delta", { query })) as HistoryDelta;
    for (const id of page.removed) own.items.delete(id);
    const opened = await Promise.all(page.conversations.map((item) => openItem(own, item)));
    for (const item of opened) own.items.set(item.id, item);
    own.cursor = page.cursor;
    more = page.has_more;
  }
}

/** Reads titles and dates out of the conversations themselves, once: their heads are stored for the next time. */
async function readHeadless(own: List): Promise<void> {
  if (own.reading || !getEncryptionKey()) return;
  own.reading = true;
  while (own === list && own.headless.size > 0) {
    const ids = [...own.headless].slice(-READ_AT_ONCE);
    const { conversations, rest } = await call("POST /v1/sync/conversations/read", { body: { ids } });
    for (const id of ids) if (!rest.includes(id)) own.headless.delete(id);
    for (const { id, ...stored } of conversations) {
      const record = await openConversationBody(stored).catch(() => undefined);
      const item = own.items.get(id);
      if (!record || !item || own !== list) continue;
      own.items.set(id, withHead(item, record));
      const sealedHead = await sealHead(asRecord(record) as Partial<ConversationRecord>);
      if (sealedHead)
        await call("PUT /v1/sync/conversation/:id/head", { params: { id }, body: { sealedHead } });
    }
    if (own === list) announceConversationsChanged();
  }
  own.reading = false;
}

/**
 * The newest ones, for a list that is shown before all titles are here. Those follow by themselves, and are announced.
 * Undefined once there is no need to wait any more.
 */
export async function loadNewestPrivate(limit: number): Promise<PrivateListItem[] | undefined> {
  const own = list;
  if (own.hasEnded) return undefined;
  await restoreEncryptionKey();
  const { hits } = await call("GET /v1/sync/search", { query: { limit } });
  const newest = await Promise.all(hits.map((hit) => openItem(own, { ...hit, project_id: null })));
  if (own !== list || own.hasEnded) return undefined;
  // If that fails, the list says so when it asks again.
  void loadPrivateList()
    .catch(() => {})
    .then(announceConversationsChanged);
  return newest;
}

/** All conversations, the latest first. */
export async function loadPrivateList(): Promise<PrivateListItem[]> {
  const own = list;
  // One update at a time: two would fetch the same changes.
  own.update = own.update.catch(() => {}).then(() => fetchChanges(own));
  await own.update.finally(() => {
    own.hasEnded = true;
  });
  void readHeadless(own).catch(() => {
    own.reading = false;
  });
  return [...own.items.values()].sort((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at));
}
