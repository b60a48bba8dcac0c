/**
 * Finished turns whose upload has not arrived yet. They wait on this device, encrypted, so that they outlast an ended
 * session, a closed tab and a crash.
 */
import { isDeviceKeyStoreAvailable, type SealedOnDevice, transact } from "../crypto/deviceKeyStore.ts";
import { openChannel } from "../openChannel.ts";
import { authStore, signedOutByHand } from "../stores/auth.ts";
import { openOnDevice, sealAlsoLocked } from "../vault/sealOnDevice.ts";
import type { HistoryMessage } from "./record.ts";

/** An answer that was still being written when it was kept. */
export interface AnswerSoFar {
  id: string;
  /** The service's id of its turn. */
  turnId: string | undefined;
}

export interface UnsavedTurns {
  /** How many stored messages stand before them. */
  from: number;
  messages: HistoryMessage[];
  /** Messages that are to leave the history. */
  removed?: HistoryMessage[];
  projectId: string | undefined;
  /** They follow the deletion of what stood before them. */
  isAnew?: boolean;
  /** Those of their messages that history may have had from here, where the others came later. */
  unconfirmedIds?: readonly (string | undefined)[];
  answering?: AnswerSoFar;
}

export interface OutboxEntry extends SealedOnDevice {
  id: string;
  conversationId: string;
  accountId: string;
}

const PREFIX = "outbox:";
const allEntries = () => IDBKeyRange.bound(PREFIX, `${PREFIX}\uffff`);

/** Replaces the entry of the same `id`. Never fails: without the device's store only the upload keeps a turn. */
export async function putInOutbox(id: string, conversationId: string, turns: UnsavedTurns): Promise<void> {
  const accountId = authStore.getState().user?.id;
  if (!accountId) return;
  try {
    const entry: OutboxEntry = { id, conversationId, accountId, ...(await sealAlsoLocked(turns)) };
    await transact("readwrite", (store) => store.put(entry, PREFIX + id));
    // A sign-out by hand may have come while it was written. After an ended session it waits for the next one.
    if (signedOutByHand()) await removeFromOutbox(id);
  } catch {
    // The upload goes on all the same.
  }
}

/** Without an id it empties the outbox. Never fails. */
export async function removeFromOutbox(id?: string): Promise<void> {
  if (isDeviceKeyStoreAvailable())
    await transact("readwrite", (store) => store.delete(id ? PREFIX + id : allEntries())).catch(() => {});
}

/** The entries of the account that is signed in. Another account's are removed. */
export async function listOutbox(): Promise<OutboxEntry[]> {
  const own = authStore.getState().user?.id;
  if (!own || !isDeviceKeyStoreAvailable()) return [];
  const entries = await transact<OutboxEntry[]>("readonly", (store) => store.getAll(allEntries()));
  for (const { id, accountId } of entries) if (accountId !== own) await removeFromOutbox(id);
  return entries.filter(({ accountId }) => accountId === own);
}

type Deletion = (conversationIds: ReadonlySet<string>) => void;
const deletions = new Set<Deletion>();
const tellTurns: Deletion = (ids) => deletions.forEach((forget) => void forget(ids));
const otherTabs = openChannel("corvane:deleted-conversations");
otherTabs?.addEventListener("message", ({ data }) => tellTurns(data));

/** For turns that are still under way, in this tab or another one. */
export const onDeletionHere = (forget: Deletion): void => void deletions.add(forget);

/** The user deletes the conversations here, with what this device has of them alone. Never fails. */
export async function removeUnsavedTurns(conversationIds: ReadonlySet<string>): Promise<void> {
  tellTurns(conversationIds);
  otherTabs?.postMessage(conversationIds);
  for (const { id, conversationId } of await listOutbox().catch(() => []))
    if (conversationIds.has(conversationId)) await removeFromOutbox(id);
}

export const openOutboxEntry = (entry: OutboxEntry) => openOnDevice(entry) as Promise<UnsavedTurns>;
