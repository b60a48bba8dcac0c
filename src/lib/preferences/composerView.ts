/** Whether the chat's composer shows few controls or all of them. */
import { localStore } from "#ui/helpers/storage.ts";
import { useStoredChoice } from "./useStoredChoice.ts";

export type ComposerView = "focused" | "full";

const VIEW_KEY = "corvane.composer_view";
const CHANGED = "corvane:composer-view-changed";

/**
 * A missing or unknown stored value reads as focused.
 */
const readView = (): ComposerView => (localStore.get(VIEW_KEY) === "full" ? "full" : "focused");

export function setComposerView(view: ComposerView): void {
  localStore.set(VIEW_KEY, view === "full" ? "full" : "focused");
  // The browser's own storage event reaches only other tabs, so this one tells the components in
  // the tab that made the change.
  window.dispatchEvent(new Event(CHANGED));
}

export function useComposerView(): readonly [ComposerView, typeof setComposerView] {
  return [useStoredChoice(readView, { changed: CHANGED, key: VIEW_KEY }), setComposerView];
}
