/** Loads data for a screen: keeps the last good data, and drops an answer that a newer load has overtaken. */
import { useCallback, useEffect, useRef, useState } from "react";
import { errorText } from "../helpers/errorText.ts";
import { useLatest } from "./useLatest.ts";

export interface LoadOptions {
  /** What is loaded: an id, or an object of filters (compared as JSON). Another key's data is never handed out. */
  key?: unknown;
  /** A change (by identity) loads again while the data stays on screen. */
  revision?: unknown;
  /** While false, nothing is loaded and there is no data. */
  enabled?: boolean;
}

export interface Loaded<T> {
  data: T | undefined;
  /** The last load's failure, as it was thrown. It is gone as soon as a load succeeds. */
  error: Error | undefined;
  /** True during reloads too; the first load is `loading && !data`. */
  loading: boolean;
  /** Never rejects. */
  reload(): Promise<void>;
  /** Puts in what a save answered, and overtakes a load under way. An updater runs only when there is data. */
  setData(next: T | ((current: T) => T)): void;
}

type State<T> = Pick<Loaded<T>, "data" | "error" | "loading"> & { id: string };

export function useLoad<T>(
  load: () => Promise<T>,
  { key, revision, enabled = true }: LoadOptions = {},
): Loaded<T> {
  const id = JSON.stringify([key, enabled]);
  const empty: State<T> = { id, data: undefined, error: undefined, loading: enabled };
  const [stored, setState] = useState(empty);
  if (stored.id !== id) setState(empty);
  const { data, error, loading } = stored.id === id ? stored : empty;

  const begin = useLatest();
  const latest = useRef({ load, id, enabled, hasData: false });
  latest.current = { load, id, enabled, hasData: data !== undefined };

  const reload = useCallback(async () => {
    const { load, id, enabled } = latest.current;
    const isNewest = begin();
    if (!enabled) return;
    const update = (change: Partial<State<T>>) => {
      if (isNewest()) setState((before) => (before.id === id ? { ...before, ...change } : before));
    };
    update({ loading: true });
    try {
      update({ data: await load(), error: undefined, loading: false });
    } catch (failure) {
      const error = failure instanceof Error ? failure : new Error(errorText(failure), { cause: failure });
      update({ error, loading: false });
    }
  }, [begin]);

  const setData = useCallback<Loaded<T>["setData"]>(
    (next) => {
      // A save that ends after the key has changed belongs to the old key.
      if (latest.current.id !== id || (next instanceof Function && !latest.current.hasData)) return;
      begin();
      setState((before) => {
        if (before.id !== id) return before;
        const data = next instanceof Function ? next(before.data as T) : next;
        return { id, data, error: undefined, loading: false };
      });
    },
    [begin, id],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key or revision is the reason to ask again
  useEffect(() => void reload(), [reload, id, revision]);

  // What a lost connection has cost comes with the next one.
  const hasFailed = error !== undefined;
  useEffect(() => {
    if (!hasFailed) return;
    const retry = () => void reload();
    window.addEventListener("online", retry);
    return () => window.removeEventListener("online", retry);
  }, [hasFailed, reload]);

  return { data, error, loading, reload, setData };
}
