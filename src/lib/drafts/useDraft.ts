/** A value that is kept as a draft while it differs from its first one. */
import { useCallback } from "react";
import { useStore } from "zustand";
import { draftStore, keepDraft } from "./draftStore.ts";

/**
 * As `useState` for what the user types. Nobody else's draft may have the same `name`, and `initial` is a text or another
 * plain value. Set the value back to `initial`, or to undefined, once it is sent, saved or thrown away.
 */
export function useDraft<T extends string | number | boolean>(
  name: string,
  initial: T,
): readonly [T, (value: T | undefined) => void] {
  const kept = useStore(draftStore, ({ byName }) => byName.get(name)?.value) as T | undefined;
  const set = useCallback(
    (value: T | undefined) => keepDraft(name, value === initial ? undefined : value),
    [name, initial],
  );
  return [kept ?? initial, set];
}
