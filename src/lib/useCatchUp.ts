/**
 * Loads again whenever something has changed elsewhere. However much happens during a load, one more catches up with it: a
 * flood of changes neither makes a flood of requests nor holds the page back.
 */
import { useCallback, useEffect, useRef } from "react";

const PAUSE_MS = 150;

/** `load` must not reject. */
export function useCatchUp(load: () => Promise<unknown>): () => void {
  const latest = useRef(load);
  latest.current = load;
  const state = useRef({ isLoading: false, isBehind: false, isGone: false });
  useEffect(() => {
    state.current.isGone = false;
    return () => {
      state.current.isGone = true;
    };
  }, []);

  return useCallback(async () => {
    const now = state.current;
    now.isBehind = true;
    if (now.isLoading) return;
    now.isLoading = true;
    while (now.isBehind && !now.isGone) {
      now.isBehind = false;
      await latest.current();
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
    now.isLoading = false;
  }, []);
}
