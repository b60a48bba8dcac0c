/** Changes that were made offline wait in this browser, once their page is left, until the board is opened again. */
import type { BlockChange } from "#common/people/whiteboards.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { UNSENT_BLOCKS_PREFIX } from "../../../../lib/chat/accountTraces.ts";

const keyOf = (boardId: string) => UNSENT_BLOCKS_PREFIX + boardId;

/** Also forgets them, so that no second tab sends them again. */
export function takeUnsentChanges(boardId: string): BlockChange[] {
  const { changes } = readStoredObject(localStore, keyOf(boardId));
  localStore.remove(keyOf(boardId));
  return Array.isArray(changes) ? changes : [];
}

/** Adds to those that another tab has left. */
export function keepUnsentChanges(boardId: string, changes: readonly BlockChange[]): void {
  if (changes.length === 0) return;
  localStore.set(keyOf(boardId), JSON.stringify({ changes: [...takeUnsentChanges(boardId), ...changes] }));
}
