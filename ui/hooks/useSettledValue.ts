/** A value once it has stopped changing, so that typing doesn't send a request for every key. */
import { useEffect, useState } from "react";

/** Undefined until the first wait is over. Values are compared as JSON. `settleNow` ends a wait early. */
export function useSettledValue<T>(
  value: T,
  delayMs: number,
): readonly [T | undefined, settleNow: () => void] {
  const text = JSON.stringify(value);
  const [settled, setSettled] = useState<T>();
  useEffect(() => {
    const timer = setTimeout(() => setSettled(JSON.parse(text)), delayMs);
    return () => clearTimeout(timer);
  }, [text, delayMs]);
  return [settled, () => setSettled(value)];
}
