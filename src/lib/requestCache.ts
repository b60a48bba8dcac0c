/**
 * Results of list queries, kept in memory while the page lives. A page that opens again shows its last list at once,
 * and components that ask for the same key at the same time share one request.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { failureText } from "./api/errors.ts";
import { notifyToast } from "./toastBus.ts";

interface Entry {
  promise: Promise<unknown> | null;
  data: unknown;
  hasData: boolean;
  /** By the page, since the present load began. */
  isChanged: boolean;
}

export type Fetcher<T> = () => Promise<T>;

function createRequestCache() {
  const entries = new Map<string, Entry>();

  function load<T>(key: string, fetcher: Fetcher<T>): Promise<T> {
    const entry = entries.get(key) ?? { promise: null, data: undefined, hasData: false, isChanged: false };
    entries.set(key, entry);
    async function read(): Promise<T> {
      entry.isChanged = false;
      const data = await fetcher();
      // It may be from before the change.
      return entry.isChanged ? read() : data;
    }
    entry.promise ??= read()
      .then((data) => {
        entry.data = data;
        entry.hasData = true;
        return data;
      })
      .finally(() => {
        entry.promise = null;
      });
    return entry.promise as Promise<T>;
  }

  return { entries, load, clear: () => entries.clear() };
}

export const requestCache = createRequestCache();

export function invalidateCachedQuery(key: string): void {
  requestCache.entries.delete(key);
}

interface QueryState<T> {
  key: string;
  data: T | undefined;
  loading: boolean;
  error: unknown;
}

export interface CachedQuery<T> {
  data: T | undefined;
  loading: boolean;
  error: unknown;
  refetch(): Promise<void>;
  setData(next: T | ((current: T | undefined) => T)): void;
}

export function useCachedQuery<T>(
  key: string,
  fetcher: Fetcher<T>,
  { initialData }: { initialData?: T } = {},
): CachedQuery<T> {
  const initial = useRef(initialData);
  const fresh = (): QueryState<T> => {
    const entry = requestCache.entries.get(key);
    return { key, data: entry?.hasData ? (entry.data as T) : initial.current, loading: true, error: null };
  };
  const [state, setState] = useState(fresh);
  // Another key starts from its own data; the earlier key's list must not stand there meanwhile.
  const shown = state.key === key ? state : fresh();
  const newest = useRef({ key, fetcher, data: shown.data });
  newest.current = { key, fetcher, data: shown.data };
  const mounted = useRef(false);

  const refetch = useCallback(async () => {
    setState({ key, data: newest.current.data, loading: true, error: null });
    const isCurrent = () => mounted.current && newest.current.key === key;
    try {
      const data = await requestCache.load(key, newest.current.fetcher);
      if (isCurrent()) setState({ key, data, loading: false, error: null });
    } catch (error) {
      if (!isCurrent()) return;
      setState({ key, data: newest.current.data, loading: false, error });
      notifyToast(failureText(error, "The request failed."));
    }
  }, [key]);

  useEffect(() => {
    mounted.current = true;
    void refetch();
    return () => {
      mounted.current = false;
    };
  }, [refetch]);

  // What a lost connection has cost comes with the next one.
  const hasFailed = Boolean(shown.error);
  useEffect(() => {
    if (!hasFailed) return;
    const retry = () => void refetch();
    window.addEventListener("online", retry);
    return () => window.removeEventListener("online", retry);
  }, [hasFailed, refetch]);

  const setData = useCallback(
    (next: T | ((current: T | undefined) => T)) => {
      const data =
        typeof next === "function" ? (next as (current: T | undefined) => T)(newest.current.data) : next;
      newest.current.data = data;
      setState((current) => ({ ...current, key, data }));
      const entry = requestCache.entries.get(key);
      if (entry) Object.assign(entry, { data, hasData: true, isChanged: true });
    },
    [key],
  );

  return { data: shown.data, loading: shown.loading, error: shown.error, refetch, setData };
}
