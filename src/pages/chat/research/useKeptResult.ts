/**
 * As `useState` for what several models were paid for and no history holds: it is there again after a visit to another
 * page, and lies with the drafts, so it also outlasts a reload and a closed tab.
 */
import { useStore } from "zustand";
import { draftStore, keepDraft } from "../../../lib/drafts/draftStore.ts";
import { holdOffReload } from "../../../lib/drafts/holdTab.ts";
import { onSignOut } from "../../../lib/stores/auth.ts";

/** By the result's name. Some browsers let no draft lie on the device. */
const holds = new Map<string, () => void>();
onSignOut(() => {
  for (const allowReload of holds.values()) allowReload();
  holds.clear();
});

export function useKeptResult<Result>(name: string) {
  const draft = `${name}:result`;
  const result = useStore(draftStore, ({ byName }) => byName.get(draft)?.value) as Result | undefined;
  const keep = (next: Result | undefined) => {
    holds.get(name)?.();
    holds.delete(name);
    if (next) holds.set(name, holdOffReload());
    keepDraft(draft, next || undefined);
  };
  return [result, keep] as const;
}
