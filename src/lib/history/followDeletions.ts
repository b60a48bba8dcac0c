/**
 * What was deleted on another device leaves this browser too, whether or not anybody opens it here again: the
 * copy for a time without a connection, and the title in the kept lists.
 */
import type { HistoryDelta, historyApi } from "#common/api/history.ts";
import { clientFor } from "../api/clientFor.ts";
import { isDeviceKeyStoreAvailable, listKept, readKept, writeKept } from "../crypto/deviceKeyStore.ts";
import { authStore, isSignedIn } from "../stores/auth.ts";
import {
  forgetConversations,
  keepAnswer,
  nameOfConversation,
  nameOfList,
  recallAnswer,
} from "./keptAnswers.ts";

const call = clientFor<typeof historyApi>();

/** Up to which change this browser has followed the history. It names nothing, so it lies here as it is. */
interface Followed {
  accountId: string;
  cursor: number;
}
const NAME = "deletions";
/** Later than every change: the service then tells its last one alone. */
const LATEST = Number.MAX_SAFE_INTEGER;
const [COPY, LIST] = [nameOfConversation(""), nameOfList(null)];

async function listRemoved(since: number): Promise<{ removed: ReadonlySet<string>; cursor: number }> {
  const removed = new Set<string>();
  let cursor = since;
  for (let hasMore = true; hasMore; ) {
    const query = { since: cursor, limit: 500, heads: "only" } as const;
    const delta = (await call("GET /v1/sync/delta", { query, isForLater: true })) as HistoryDelta;
    for (const id of delta.removed) removed.add(id);
    cursor = delta.cursor;
    hasMore = delta.has_more;
  }
  return { removed, cursor };
}

async function dropFromList(name: string, removed: ReadonlySet<string>): Promise<void> {
  const list = await recallAnswer<{ hits: readonly { id: string }[] }>(name);
  const hits = list?.hits.filter(({ id }) => !removed.has(id));
  if (hits && hits.length !== list?.hits.length) await keepAnswer(name, { ...list, hits });
}

export async function followDeletions(): Promise<void> {
  const accountId = authStore.getState().user?.id;
  if (!accountId || !isDeviceKeyStoreAvailable()) return;
  const known = await readKept<Followed>(NAME);
  // Earlier versions have kept copies, and followed nothing.
  const hasCopies = (await listKept()).some((name) => name.startsWith(COPY));
  const since = known?.accountId === accountId ? known.cursor : hasCopies ? 0 : LATEST;
  const { removed, cursor } = await listRemoved(since);
  const names = await listKept();
  const copies = names.flatMap((name) => (name.startsWith(COPY) ? name.slice(COPY.length) : []));
  await forgetConversations(copies.filter((id) => removed.has(id)));
  if (removed.size > 0)
    for (const name of names) if (name.startsWith(LIST)) await dropFromList(name, removed);
  const followed: Followed = { accountId, cursor };
  if (isSignedIn(accountId)) await writeKept(NAME, followed);
}
