/** Loads data for a screen: keeps the last good data, and drops an answer that a newer load has overtaken. */
import { useCallback, useEffect, useRef, useState } from "react";
import { errorText } from "./errorText.ts";
import { useLatest } from "./useLatest.ts";

export interface Loaded<T> {
  data: T | undefined;
  /** The last load's failure. It is gone as soon as a load succeeds. */
  error: string | undefined;
  loading: boolean;
  reload(): Promise<void>;
  setData(data: T): void;
}

/** Loads at once, and again whenever `revision` changes. */
export function useLoad<T>(load: () => Promise<T>, initial?: T, revision?: unknown): Loaded<T> {
  const [state, setState] = useState<Pick<Loaded<T>, "data" | "error" | "loading">>({
    data: initial,
    error: undefined,
    loading: true,
  });
  const begin = useLatest();
  const loader = useRef(load);
  loader.current = load;

  const reload = useCallback(async () => {
    const isNewest = begin();
    setState((before) => ({ ...before, loading: true }));
    try {
      const data = await loader.current();
      if (isNewest()) setState({ data, error: undefined, loading: false });
    } catch (error) {
      if (isNewest()) setState((before) => ({ ...before, error: errorText(error), loading: false }));
    }
  }, [begin]);

  const setData = useCallback(
    (data: T) => {
      begin();
      setState({ data, error: undefined, loading: false });
    },
    [begin],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision is the reason to ask again
  useEffect(() => void reload(), [reload, revision]);

  return { ...state, reload, setData };
}
