/** What the user types and no record holds yet, kept as a draft while it differs from its first value. */
import { useCallback } from "react";
import { useStore } from "zustand";
import { draftStore, keepDraft, readDraft } from "./draftStore.ts";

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

/** What is left of a field once its text was sent: what the user has typed meanwhile. */
export const withoutSent = (typed: string, sent: string): string =>
  typed.startsWith(sent) ? typed.slice(sent.length) : typed;

/** As `useDraft`, for a text that is sent away. The last function takes out what was sent. */
export function useOutgoingText(name: string) {
  const [text, setText] = useDraft<string>(name, "");
  const removeSent = (sent: string) => setText(withoutSent(String(readDraft(name) ?? ""), sent));
  return [text, setText, removeSent] as const;
}

/**
 * The fields of a form over no stored record, such as one that publishes something. The second function changes the
 * named fields; without any it forgets them all, for a form that is thrown away. The third one is for a form that was
 * sent: it forgets what was sent, and keeps what the user has typed meanwhile.
 */
export function useFormDraft<T extends object>(
  name: string,
  initial: T,
): readonly [T, (fields?: Partial<T>) => void, (sent: T) => void] {
  const kept = useStore(draftStore, ({ byName }) => byName.get(name)?.value) as Partial<T> | undefined;
  const set = useCallback(
    (fields?: Partial<T>) => keepDraft(name, fields && { ...(readDraft(name) as Partial<T>), ...fields }),
    [name],
  );
  const removeSent = useCallback(
    (sent: T) => {
      const typed = Object.entries(readDraft(name) ?? {}).filter(
        ([field, value]) => value !== sent[field as keyof T],
      );
      keepDraft(name, typed.length > 0 ? Object.fromEntries(typed) : undefined);
    },
    [name],
  );
  return [{ ...initial, ...kept }, set, removeSent];
}
