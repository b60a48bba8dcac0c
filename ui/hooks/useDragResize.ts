/**
 * Answers the mouse-down handler of a grip at a panel's left edge: moving left widens the panel. The limits are the
 * owner's.
 */
import { type MouseEvent as ReactMouseEvent, useCallback, useEffect, useRef } from "react";

export function useDragResize(width: number, setWidth: (width: number) => void) {
  const stop = useRef<(() => void) | null>(null);
  useEffect(() => () => stop.current?.(), []);
  return useCallback(
    (event: ReactMouseEvent) => {
      event.preventDefault();
      stop.current?.();
      const from = event.clientX;
      const move = (moved: MouseEvent) => setWidth(width + from - moved.clientX);
      const end = () => {
        window.removeEventListener("mousemove", move);
        window.removeEventListener("mouseup", end);
        stop.current = null;
      };
      window.addEventListener("mousemove", move);
      window.addEventListener("mouseup", end);
      stop.current = end;
    },
    [width, setWidth],
  );
}
