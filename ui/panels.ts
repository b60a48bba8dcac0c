/** How panels hold the focus and follow the pointer. */
import { type MouseEvent as ReactMouseEvent, type RefObject, useCallback, useEffect, useRef } from "react";

export const FOCUSABLE_SELECTOR = 'button, [href], input, select, textarea, [tabindex]:not([tabindex="-1"])';

const focusableIn = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(
    (element) => !element.hasAttribute("disabled") && !element.closest('[hidden], [aria-hidden="true"]'),
  );

/** While active, Tab stays inside the container; afterwards the focus goes back to where it was. */
export function useFocusTrap(
  ref: RefObject<HTMLElement | null>,
  active: boolean,
  onEscape?: () => void,
): void {
  const whenEscaped = useRef(onEscape);
  whenEscaped.current = onEscape;

  useEffect(() => {
    const container = ref.current;
    if (!active || !container) return;
    const before = document.activeElement;
    focusableIn(container)[0]?.focus();

    const onKey = (event: KeyboardEvent) => {
      if (event.key === "Escape") {
        event.preventDefault();
        whenEscaped.current?.();
        return;
      }
      if (event.key !== "Tab") return;
      const all = focusableIn(container);
      const [from, to] = event.shiftKey ? [all[0], all.at(-1)] : [all.at(-1), all[0]];
      if (!to || document.activeElement !== from) return;
      event.preventDefault();
      to.focus();
    };
    container.addEventListener("keydown", onKey);
    return () => {
      container.removeEventListener("keydown", onKey);
      if (before instanceof HTMLElement) before.focus();
    };
  }, [ref, active]);
}

/**
 * Answers the mouse-down handler of a grip at a panel's left edge: moving left widens the panel. The limits are the
 * owner's.
 */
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
