/** Loads data for a screen: keeps the last good data, and drops an answer that a newer load has overtaken. */
import { useCallback, useEffect, useRef, useState } from "react";
import { errorText } from "./errorText.ts";

export interface Loaded<T> {
  data: T | undefined;
  /** The last load's failure. It is gone as soon as a load succeeds. */
  error: string | undefined;
  loading: boolean;
  reload(): Promise<void>;
  setData(data: T): void;
}

export function useLoad<T>(load: () => Promise<T>, initial?: T): Loaded<T> {
  const [state, setState] = useState<Pick<Loaded<T>, "data" | "error" | "loading">>({
    data: initial,
    error: undefined,
    loading: true,
  });
  const newest = useRef(0);
  const loader = useRef(load);
  loader.current = load;

  const reload = useCallback(async () => {
    newest.current += 1;
    const mine = newest.current;
    setState((before) => ({ ...before, loading: true }));
    try {
      const data = await loader.current();
      if (mine === newest.current) setState({ data, error: undefined, loading: false });
    } catch (error) {
      if (mine === newest.current)
        setState((before) => ({ ...before, error: errorText(error), loading: false }));
    }
  }, []);

  const setData = useCallback((data: T) => {
    newest.current += 1;
    setState({ data, error: undefined, loading: false });
  }, []);

  useEffect(() => {
    void reload();
    return () => {
      newest.current += 1;
    };
  }, [reload]);

  return { ...state, reload, setData };
}
