/** `useAction` for a form's save: `saved` is true for a while after a success. */
import { useCallback } from "react";
import { type Action, useAction } from "./useAction.ts";
import { useFlash } from "./useFlash.ts";

export interface Save extends Action {
  saved: boolean;
  /** For an edit made while the mark still shows. */
  clearSaved(): void;
}

export function useSave(savedMs = 2000, explain?: (failure: unknown) => string): Save {
  const { run: runAction, ...action } = useAction(explain);
  const [saved, setSaved] = useFlash(savedMs);
  const run = useCallback<Action["run"]>(
    (work, fallback) =>
      runAction(async () => {
        setSaved(false);
        await work();
        setSaved(true);
      }, fallback),
    [runAction, setSaved],
  );
  return { ...action, saved, run, clearSaved: () => setSaved(false) };
}
