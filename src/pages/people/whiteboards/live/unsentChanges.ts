/** Changes that were not confirmed when their page was left wait in this browser until the board is opened again. */
import type { BlockChange } from "#common/people/whiteboards.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { UNSENT_BLOCKS_PREFIX } from "../../../../lib/chat/accountTraces.ts";
import { tabId } from "../../../../lib/drafts/tabs.ts";

/** A closing page may not get its last frames out. After a reload they are sent again, but not over later work. */
const SENT_KEPT_MS = 60_000;

interface KeptChange {
  readonly change: BlockChange;
  /** Only for a change that was on its way. */
  readonly sentAt?: number;
}

const keyOf = (boardId: string) => UNSENT_BLOCKS_PREFIX + boardId;
const copyKeyOf = (boardId: string, tab: string) => `${keyOf(boardId)} ${tab}`;

function takeKept(key: string): KeptChange[] {
  const { kept, changes } = readStoredObject(localStore, key);
  localStore.remove(key);
  if (Array.isArray(kept)) return kept;
  // As earlier versions have left them.
  return Array.isArray(changes) ? changes.map((change) => ({ change })) : [];
}

function splitDoubtful(kept: readonly KeptChange[]) {
  const isDoubtful = ({ sentAt = Date.now() }: KeptChange) => Date.now() - sentAt >= SENT_KEPT_MS;
  return {
    unsent: kept.flatMap((one) => (isDoubtful(one) ? [] : one.change)),
    doubtful: kept.flatMap((one) => (isDoubtful(one) ? one.change : [])),
  };
}

/**
 * Also forgets them, so that no second tab sends them again. Those that were on their way too long ago are `doubtful`:
 * they may have arrived, or have been sent into a line that was dead.
 */
export const takeUnsentChanges = (boardId: string) => splitDoubtful(takeKept(keyOf(boardId)));

/** Of the open page, for the case that the browser ends it without a word, as phones do behind another app. */
export function keepCopy(boardId: string, kept: readonly KeptChange[]): void {
  const key = copyKeyOf(boardId, tabId());
  if (kept.length > 0) localStore.set(key, JSON.stringify({ kept }));
  else localStore.remove(key);
}

/** As `takeUnsentChanges`, for what pages have left that were ended so. */
export function takeCopies(boardId: string, hasEnded: (tab: string) => boolean) {
  const start = copyKeyOf(boardId, "");
  const keys = localStore.keys().filter((key) => key.startsWith(start) && hasEnded(key.slice(start.length)));
  return splitDoubtful(keys.flatMap(takeKept));
}

/** Adds to those that another tab has left. */
export function keepUnsentChanges(
  boardId: string,
  changes: readonly BlockChange[],
  sent: Pick<KeptChange, "sentAt"> = {},
): void {
  if (changes.length === 0) return;
  const added = changes.map((change) => ({ change, ...sent }));
  localStore.set(keyOf(boardId), JSON.stringify({ kept: [...takeKept(keyOf(boardId)), ...added] }));
}
