/** On a phone, "Back" closes what lies over the page and doesn't leave the page, where the browser tells of it. */
import { useEffect, useRef } from "react";

interface CloseWatcher {
  onclose: (() => void) | null;
  destroy(): void;
}

/** With a keyboard, Escape would count twice. */
const hasTouchAlone = () => window.matchMedia?.("(hover: none) and (pointer: coarse)").matches;

export function useBackCloses(open: boolean, close: () => void): void {
  const newest = useRef(close);
  newest.current = close;
  useEffect(() => {
    const { CloseWatcher } = window as { CloseWatcher?: new () => CloseWatcher };
    if (!open || !CloseWatcher || !hasTouchAlone()) return;
    const watcher = new CloseWatcher();
    watcher.onclose = () => newest.current();
    return () => watcher.destroy();
  }, [open]);
}
