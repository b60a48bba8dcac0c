/**
 * Drafts: what was typed and is not sent, saved or thrown away yet. They outlast a look at another page, a reload, a
 * crash of the tab and an ended session. Signing out by hand removes them.
 */
import { createStore } from "zustand";
import { ENCRYPTION_KEY_CHANGED } from "../crypto/contentKey.ts";
import { isDeviceKeyStoreAvailable, type SealedOnDevice, transact } from "../crypto/deviceKeyStore.ts";
import { openChannel } from "../openChannel.ts";
import { authStore, onSignOutElsewhere, signedOutHere } from "../stores/auth.ts";
import { openOnDevice, sealOnDevice } from "../vault/sealOnDevice.ts";
import { findOpenTabs, tabId } from "./tabs.ts";

interface StoredDraft extends SealedOnDevice {
  accountId: string;
  name: string;
  tab: string;
  savedAt: number;
}

interface Draft {
  value: unknown;
  /** False for what must never lie on the disk, such as an incognito question. */
  onDevice: boolean;
}

interface Drafts {
  accountId: string | undefined;
  byName: ReadonlyMap<string, Draft>;
}

const PREFIX = "draft:";
const allDrafts = () => IDBKeyRange.bound(PREFIX, `${PREFIX}\uffff`);
const keyOf = ({ accountId, name, tab }: Pick<StoredDraft, "accountId" | "name" | "tab">) =>
  `${PREFIX}${accountId}:${name}:${tab}`;
const removeStored = (draft: Parameters<typeof keyOf>[0]) =>
  transact("readwrite", (store) => store.delete(keyOf(draft)));

export const draftStore = createStore<Drafts>(() => ({ accountId: undefined, byName: new Map() }));

export const readDraft = (name: string): unknown => draftStore.getState().byName.get(name)?.value;

const writing = new Map<string, Promise<void>>();
export const isWritingDrafts = (): boolean => writing.size > 0;
const askBeforeLeaving = (event: Event) => event.preventDefault();
const UNKNOWN = Symbol("what the device holds");

async function writeUntilNewest(accountId: string, name: string): Promise<void> {
  const place = { accountId, name, tab: tabId() };
  let written: unknown = UNKNOWN;
  for (;;) {
    const { accountId: current, byName } = draftStore.getState();
    // A sign-out may come while a text is being encrypted, and must find nothing left.
    const draft = current === accountId ? byName.get(name) : undefined;
    const value = draft?.onDevice ? draft.value : undefined;
    // At once: a letter that comes a moment after this look would wait for the next one.
    if (value === written) return void writing.delete(name);
    if (value === undefined) await removeStored(place);
    else {
      const stored: StoredDraft = { ...place, savedAt: Date.now(), ...(await sealOnDevice(value)) };
      await transact("readwrite", (store) => store.put(stored, keyOf(place)));
    }
    written = value;
  }
}

/** One write at a time for each draft. It takes some milliseconds; whoever leaves within them is asked. */
function write(name: string): void {
  const { accountId } = draftStore.getState();
  if (!accountId || writing.has(name) || !isDeviceKeyStoreAvailable()) return;
  window.addEventListener("beforeunload", askBeforeLeaving);
  const task = writeUntilNewest(accountId, name)
    // Without the device's store, or the key of an account with private encryption, a draft lasts as long as the tab.
    .catch(() => void writing.delete(name))
    .finally(() => {
      if (writing.size === 0) window.removeEventListener("beforeunload", askBeforeLeaving);
    });
  writing.set(name, task);
}

function putDraft(name: string, draft: Draft | undefined): void {
  draftStore.setState(({ byName }) => {
    const next = new Map(byName);
    if (draft) next.set(name, draft);
    else next.delete(name);
    return { byName: next };
  });
}

/** What other tabs have left, by its name. It stays theirs until it is changed here: a browser may bring them back. */
const leftByOthers = new Map<string, StoredDraft>();
/** Tells of a tab that is open again, or with a name of the one draft that was changed elsewhere. */
const takenUp = openChannel("corvane:drafts-taken-up");
takenUp?.addEventListener("message", ({ data: { tab, name } }) => {
  for (const draft of leftByOthers.values()) {
    if (draft.tab !== tab || (name !== undefined && draft.name !== name)) continue;
    leftByOthers.delete(draft.name);
    putDraft(draft.name, undefined);
  }
});

/** Keeps a text, or a form's changes, under a name; `undefined` removes them. */
export function keepDraft(name: string, value: unknown, { onDevice = true } = {}): void {
  if (readDraft(name) === value) return;
  putDraft(name, value === undefined ? undefined : { value, onDevice });
  write(name);
  const left = leftByOthers.get(name);
  leftByOthers.delete(name);
  if (!left) return;
  // Another tab may show it too, and would have it sent a second time.
  takenUp?.postMessage({ tab: left.tab, name });
  void removeStored(left).catch(() => {});
}

/** Takes up what this tab held before a reload, and what closed tabs have left. What was typed meanwhile stays. */
async function loadDrafts(accountId: string): Promise<void> {
  if (!isDeviceKeyStoreAvailable()) return;
  takenUp?.postMessage({ tab: tabId() });
  const stored = await transact<StoredDraft[]>("readonly", (store) => store.getAll(allDrafts()));
  const isOpen = await findOpenTabs();
  const isOwn = ({ tab }: StoredDraft) => tab === tabId();
  const newestFirst = stored.toSorted(
    (one, other) => Number(isOwn(other)) - Number(isOwn(one)) || other.savedAt - one.savedAt,
  );
  for (const draft of newestFirst) {
    if (draftStore.getState().accountId !== accountId) return;
    if (draft.accountId !== accountId) await removeStored(draft);
    else if (isOwn(draft) || !isOpen(draft.tab)) {
      // One whose key is not there yet is read when it comes.
      const value = await openOnDevice(draft).catch(() => undefined);
      const { accountId: current, byName } = draftStore.getState();
      if (value === undefined || current !== accountId || byName.has(draft.name)) continue;
      if (isOwn(draft)) keepDraft(draft.name, value);
      else {
        leftByOthers.set(draft.name, draft);
        putDraft(draft.name, { value, onDevice: true });
      }
    }
  }
}

let loading: Promise<void> = Promise.resolve();
/** Settles when the drafts of the signed-in account have been read. */
export const whenDraftsLoaded = (): Promise<void> => loading;

function followAccount(): void {
  const accountId = authStore.getState().user?.id;
  // A session that ends leaves the drafts for the same account's next sign-in.
  if (!accountId || signedOutHere()) return;
  if (accountId !== draftStore.getState().accountId) draftStore.setState({ accountId, byName: new Map() });
  loading = loadDrafts(accountId).catch(() => {});
}

const forgetDrafts = () => draftStore.setState({ accountId: undefined, byName: new Map() });

/** Removes all drafts from this browser, for a sign-out by hand. */
export async function clearDrafts(): Promise<void> {
  forgetDrafts();
  await Promise.all(writing.values());
  if (isDeviceKeyStoreAvailable())
    await transact("readwrite", (store) => store.delete(allDrafts())).catch(() => {});
}

authStore.subscribe((state, earlier) => {
  if (state.user?.id !== earlier.user?.id) followAccount();
});
onSignOutElsewhere(forgetDrafts);
window.addEventListener(ENCRYPTION_KEY_CHANGED, followAccount);
followAccount();
