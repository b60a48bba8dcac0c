/** A flag that goes off by itself after a while: "Copied!", "Saved!". */
import { useCallback, useEffect, useState } from "react";

/** `const [shown, setShown] = useFlash(2000)`. Showing it again starts the time anew. */
export function useFlash(durationMs: number): readonly [boolean, (shown: boolean) => void] {
  const [count, setCount] = useState(0);
  useEffect(() => {
    if (count === 0) return;
    const timer = setTimeout(() => setCount(0), durationMs);
    return () => clearTimeout(timer);
  }, [count, durationMs]);
  return [count > 0, useCallback((shown) => setCount((before) => (shown ? before + 1 : 0)), [])];
}
