/** Names what would be lost if the user left now. `GuardedRouter` asks before that happens. */
import { useCallback, useEffect, useId } from "react";
import { createStore } from "zustand";
import { onSignOut } from "../stores/auth.ts";
import { draftStore } from "./draftStore.ts";
import { isTabHeld } from "./holdTab.ts";

/** From each form with unsaved changes to what the question says of it. */
export const unsavedStore = createStore<ReadonlyMap<string, string>>(() => new Map());
// Who has signed out can't stay, and is not asked.
onSignOut(() => unsavedStore.setState(new Map(), true));

function mark(id: string, text: string | undefined): void {
  if (unsavedStore.getState().get(id) === text) return;
  const next = new Map(unsavedStore.getState());
  if (text === undefined) next.delete(id);
  else next.set(id, text);
  unsavedStore.setState(next, true);
}

/**
 * While `isUnsaved`, leaving the page asks first. For what no draft keeps, such as files and half-finished wizards.
 * The function that it returns lets the page leave at once, for example after a save.
 */
export function useUnsavedChanges(
  isUnsaved: boolean,
  text = "What you changed here is not saved.",
): () => void {
  const id = useId();
  useEffect(() => {
    mark(id, isUnsaved ? text : undefined);
  }, [id, isUnsaved, text]);
  const release = useCallback(() => mark(id, undefined), [id]);
  useEffect(() => release, [release]);
  return release;
}

/** True while a reload that the user did not ask for in this tab would disturb them. */
export const hasUnsavedInput = (): boolean =>
  unsavedStore.getState().size > 0 || draftStore.getState().byName.size > 0 || isTabHeld();
