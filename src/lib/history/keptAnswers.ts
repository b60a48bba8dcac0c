/**
 * The service's last answers to a few requests, so that lists and conversations open without a connection. They lie on
 * this device as unsent texts do, encrypted, and go when the session ends.
 */
import { connectionStore, isOnline } from "../api/connection.ts";
import { isConnectionFailure, saysDeleted } from "../api/errors.ts";
import {
  isDeviceKeyStoreAvailable,
  listKept,
  readKept,
  removeKept,
  type SealedOnDevice,
  writeKept,
} from "../crypto/deviceKeyStore.ts";
import { authStore, isSignedIn } from "../stores/auth.ts";
import { openOnDevice, sealOnDevice } from "../vault/sealOnDevice.ts";

interface KeptAnswer extends SealedOnDevice {
  accountId: string;
}

/** Never fails: without the device's store, or the key of an account with private encryption, nothing is kept. */
export async function keepAnswer(name: string, answer: unknown): Promise<void> {
  const accountId = authStore.getState().user?.id;
  if (!accountId || answer === undefined || !isDeviceKeyStoreAvailable()) return;
  try {
    const kept: KeptAnswer = { accountId, ...(await sealOnDevice(answer)) };
    if (!isSignedIn(accountId)) return;
    await writeKept(name, kept);
    // A sign-out may have come while it was written.
    if (!isSignedIn(accountId)) await removeKept(name);
  } catch {
    // The page has its answer all the same.
  }
}

export async function recallAnswer<T>(name: string): Promise<T | undefined> {
  if (!isDeviceKeyStoreAvailable()) return undefined;
  const kept = await readKept<KeptAnswer>(name).catch(() => undefined);
  if (!kept || !isSignedIn(kept.accountId)) return undefined;
  return (await openOnDevice(kept).catch(() => undefined)) as T | undefined;
}

/** What was deleted must not open without a connection either. Never fails. */
const forgetAnswer = async (name: string): Promise<void> => {
  if (isDeviceKeyStoreAvailable()) await removeKept(name).catch(() => {});
};

/** Settles when the connection turns out to be lost, for a request that hangs. */
export function whenLost(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (!isOnline()) resolve();
    const stop = connectionStore.subscribe(({ isLost }) => isLost && resolve());
    signal.addEventListener("abort", stop);
  });
}

/** The answer, or the last one when there is no connection. Fails as `load` does when there never was one. */
export async function loadOrRecall<T>(name: string, load: () => Promise<T>): Promise<T> {
  if (!isOnline()) {
    const kept = await recallAnswer<T>(name);
    if (kept !== undefined) return kept;
  }
  const settled = new AbortController();
  const loading = load().then((answer) => {
    void keepAnswer(name, answer);
    return answer;
  });
  const recalling = whenLost(settled.signal).then(async () => (await recallAnswer<T>(name)) ?? loading);
  try {
    return await Promise.race([loading, recalling]);
  } catch (failure) {
    if (saysDeleted(failure)) await forgetAnswer(name);
    const kept = isConnectionFailure(failure) ? await recallAnswer<T>(name) : undefined;
    if (kept === undefined) throw failure;
    return kept;
  } finally {
    settled.abort();
  }
}

/** The newest conversations, as the sidebar lists them. */
export const RECENT = "recent";

const CONVERSATION = "conversation:";
const VERSIONS = "versions";
const MOST_CONVERSATIONS = 40;

export const nameOfConversation = (id: string): string => CONVERSATION + id;
/** The first page of the history, or of one project's. */
export const nameOfList = (projectId: string | null): string => `history:${projectId ?? ""}`;

export const forgetConversations = (ids: readonly string[]) =>
  Promise.all(ids.map((id) => forgetAnswer(nameOfConversation(id))));

interface Listed {
  id: string;
  updated_at?: string;
}

/** Keeps these conversations as the list has them, one request after the other, and makes room when there are too many. */
export async function keepConversations(recent: readonly Listed[], load: (id: string) => Promise<unknown>) {
  if (!isDeviceKeyStoreAvailable()) return;
  const names = new Set(recent.map(({ id }) => nameOfConversation(id)));
  const others = (await listKept()).filter((name) => name.startsWith(CONVERSATION) && !names.has(name));
  for (const name of others.slice(MOST_CONVERSATIONS)) await removeKept(name);

  const versions: Record<string, string> = {};
  const earlier = (await recallAnswer<typeof versions>(VERSIONS)) ?? {};
  for (const { id, updated_at = "" } of recent) {
    if (earlier[id] !== updated_at) await keepAnswer(nameOfConversation(id), await load(id));
    versions[id] = updated_at;
  }
  await keepAnswer(VERSIONS, versions);
}
