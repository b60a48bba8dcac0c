/** Reads at once and then again and again: never twice at the same time, and not while nobody sees the window. */
import { useEffect, useRef } from "react";

/** `read` must not fail. */
export function usePoll(read: () => Promise<void>, everyMs: number): void {
  const latest = useRef(read);
  latest.current = read;

  useEffect(() => {
    let isReading = false;
    const readAgain = async () => {
      if (isReading) return;
      isReading = true;
      await latest.current();
      isReading = false;
    };
    const whenSeen = () => {
      if (!document.hidden) void readAgain();
    };
    void readAgain();
    const timer = window.setInterval(whenSeen, everyMs);
    document.addEventListener("visibilitychange", whenSeen);
    return () => {
      window.clearInterval(timer);
      document.removeEventListener("visibilitychange", whenSeen);
    };
  }, [everyMs]);
}
