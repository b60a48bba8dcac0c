/** One pending timer: starting another drops it, and so does leaving the page. */
import { useEffect, useMemo, useRef } from "react";

export function useDelay() {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return useMemo(
    () => ({
      cancel: () => clearTimeout(timer.current),
      start(work: () => void, delayMs: number): void {
        clearTimeout(timer.current);
        timer.current = setTimeout(work, delayMs);
      },
    }),
    [],
  );
}
