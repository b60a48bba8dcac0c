/** Lets only the newest of several answers through, and none once the screen is gone. */
import { useCallback, useEffect, useRef } from "react";

/** `const begin = useLatest()`: call `begin()` before asking; what it returns tells whether the answer still counts. */
export function useLatest(): () => () => boolean {
  const newest = useRef(0);
  useEffect(
    () => () => {
      newest.current += 1;
    },
    [],
  );
  return useCallback(() => {
    newest.current += 1;
    const mine = newest.current;
    return () => mine === newest.current;
  }, []);
}
