/**
 * The conversations of an account with end-to-end encryption, with the titles and dates that only this browser can
 * read. The service keeps these encrypted beside each conversation, so the whole list is read and searched here. It is
 * kept on this device, and afterwards only what has changed is fetched.
 */
import type { HistoryDelta, HistoryListItem, historyApi } from "#common/api/history.ts";
import { asRecord, cutText, dateText } from "#common/normalise.ts";
import { clientFor } from "../api/clientFor.ts";
import { isConnectionFailure } from "../api/errors.ts";
import { decryptBlob, encryptBlob } from "../crypto/cipher.ts";
import { ENCRYPTION_KEY_CHANGED, getEncryptionKey, restoreEncryptionKey } from "../crypto/contentKey.ts";
import { isHistoryEncrypted, onSignOut } from "../stores/auth.ts";
import { announceConversationsChanged } from "./changes.ts";
import { whenLost } from "./keptAnswers.ts";
import { keepList, type ListPart, PARTS, partOf, recallList } from "./keptList.ts";
import type { ConversationRecord } from "./record.ts";
import { openConversationBody } from "./stored.ts";

export type PrivateListItem = HistoryListItem & { project_id: string | null };

const call = clientFor<typeof historyApi>();
const PAGE = 500;
const READ_AT_ONCE = 50;
/** Heads are filled up to a multiple of this, so that their length does not tell a title's. */
const HEAD_STEP = 128;

/** Without the key no title opens, and the service's own list says as much. */
export const opensPrivateList = async (): Promise<boolean> =>
  isHistoryEncrypted() && (await restoreEncryptionKey());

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
    sealed_head: undefined,
    title: cutText(title, 500) || "Untitled conversation",
    updated_at: dateText(updated_at) ?? dateText(created_at) ?? item.updated_at,
  };
};

interface List {
  readonly items: Map<string, PrivateListItem>;
  cursor: number;
  /** Uploaded without a head that opens, for example by an earlier version. */
  readonly headless: Set<string>;
  /** The parts that differ from what this device keeps. */
  readonly changed: Set<number>;
  recalled: Promise<void> | undefined;
  update: Promise<void>;
  reading: boolean;
  /** It has been read to its end, now or at an earlier visit. */
  isWhole: boolean;
  /** The first reading of the whole list has ended, well or not. */
  hasEnded: boolean;
}
const emptyList = (): List => ({
  items: new Map(),
  cursor: 0,
  headless: new Set(),
  changed: new Set(),
  recalled: undefined,
  update: Promise.resolve(),
  reading: false,
  isWhole: false,
  hasEnded: false,
});
let list = emptyList();

const forget = () => {
  list = emptyList();
};
onSignOut(forget);
window.addEventListener(ENCRYPTION_KEY_CHANGED, forget);

/** Leaves the list to be fetched and kept as a whole. */
function beginAnew(own: List): void {
  own.items.clear();
  own.headless.clear();
  own.cursor = 0;
  own.isWhole = false;
  for (let part = 0; part < PARTS; part++) own.changed.add(part);
}

async function recall(own: List): Promise<void> {
  const kept = await recallList<PrivateListItem>();
  if (!kept) return beginAnew(own);
  for (const { items, headless } of kept.parts) {
    for (const item of items) own.items.set(item.id, item);
    for (const id of headless) own.headless.add(id);
  }
  own.cursor = kept.cursor;
  own.isWhole = true;
}

async function keep(own: List): Promise<void> {
  if (own !== list || !own.isWhole || own.changed.size === 0) return;
  const parts = new Map<number, ListPart<PrivateListItem>>();
  for (const part of own.changed) parts.set(part, { items: [], headless: [] });
  for (const item of own.items.values()) parts.get(partOf(item.id))?.items.push(item);
  for (const id of own.headless) parts.get(partOf(id))?.headless.push(id);
  own.changed.clear();
  if (!(await keepList(own.cursor, parts))) for (const part of parts.keys()) own.changed.add(part);
}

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
  const isFollowing = own.isWhole;
  for (let more = true; more; ) {
    const query = { since: own.cursor, limit: PAGE, heads: "only" } as const;
    const page = (await call("GET /v1/sync/delta", { query })) as HistoryDelta;
    const opened = await Promise.all(page.conversations.map((item) => openItem(own, item)));
    for (const id of page.removed) own.items.delete(id);
    for (const item of opened) own.items.set(item.id, item);
    for (const id of [...page.removed, ...opened.map(({ id }) => id)]) own.changed.add(partOf(id));
    const isBehind = page.cursor < own.cursor;
    own.cursor = page.cursor;
    more = page.has_more;
    // The service had to go back to a backup, and counts its changes anew from there.
    if (isFollowing && own.isWhole && (isBehind || (!more && own.items.size !== page.total))) {
      beginAnew(own);
      more = true;
    }
  }
  own.isWhole = true;
  void keep(own);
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
      own.changed.add(partOf(id));
      const sealedHead = await sealHead(asRecord(record) as Partial<ConversationRecord>);
      if (sealedHead)
        await call("PUT /v1/sync/conversation/:id/head", { params: { id }, body: { sealedHead } });
    }
    if (own === list) announceConversationsChanged();
  }
  own.reading = false;
  await keep(own);
}

/**
 * The newest ones, for a list that is shown before all titles are here. Those follow by themselves, and are announced.
 * Undefined once there is no need to wait any more.
 */
export async function loadNewestPrivate(limit: number): Promise<PrivateListItem[] | undefined> {
  // A key that comes back begins the list anew.
  await restoreEncryptionKey();
  const own = list;
  if (own.hasEnded) return undefined;
  const { hits } = await call("GET /v1/sync/search", { query: { limit } });
  const newest = await Promise.all(hits.map((hit) => openItem(own, { ...hit, project_id: null })));
  if (own !== list || own.hasEnded) return undefined;
  // If that fails, the list says so when it asks again.
  void loadPrivateList()
    .catch(() => {})
    .then(announceConversationsChanged);
  return newest;
}

/** All conversations, the latest first. Without a connection they are as this device has last seen them. */
export async function loadPrivateList(): Promise<PrivateListItem[]> {
  await restoreEncryptionKey();
  const own = list;
  own.recalled ??= recall(own);
  await own.recalled;
  // One update at a time: two would fetch the same changes.
  own.update = own.update.catch(() => {}).then(() => fetchChanges(own));
  const settled = new AbortController();
  try {
    await Promise.race([own.update, ...(own.isWhole ? [whenLost(settled.signal)] : [])]);
  } catch (failure) {
    if (!own.isWhole || !isConnectionFailure(failure)) throw failure;
  } finally {
    settled.abort();
    own.hasEnded = true;
  }
  void readHeadless(own).catch(() => {
    own.reading = false;
  });
  return [...own.items.values()].sort((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at));
}
