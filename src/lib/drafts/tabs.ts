/** Which tab wrote a draft, and whether that tab is still open. */
import { sessionStore } from "#ui/helpers/storage.ts";
import { randomId } from "../randomId.ts";

const TAB_KEY = "dw_tab";
const LOCK_PREFIX = "corvane-tab-";
/** A reloaded page may hold its lock a moment longer. */
const PATIENCE_MS = 2_000;

let id: string | undefined;

function holdLock(tab: string): void {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  navigator.locks
    ?.request(LOCK_PREFIX + tab, { signal }, () => new Promise(() => {}))
    .catch(() => {
      // A duplicated tab began with the id of the one that it was copied from.
      if (id === tab) adoptId(randomId());
    });
}

function adoptId(tab: string): string {
  id = tab;
  sessionStore.set(TAB_KEY, tab);
  holdLock(tab);
  return tab;
}

/** Stays the same over a reload, and after a crash where the browser brings the tab back. */
export const tabId = (): string => id ?? adoptId(sessionStore.get(TAB_KEY) ?? randomId());

/** Answers the test for the present moment. Without the browser's locks every other tab counts as closed. */
export async function findOpenTabs(): Promise<(tab: string) => boolean> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const open = new Set(held.map(({ name }) => name));
  return (tab) => open.has(LOCK_PREFIX + tab);
}
