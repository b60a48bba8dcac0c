/** While active, Tab stays inside the container; afterwards the focus goes back to where it was. */
import { type RefObject, useEffect, useRef } from "react";

export const FOCUSABLE_SELECTOR = 'button, [href], input, select, textarea, [tabindex]:not([tabindex="-1"])';

/**
 * Asked again at each Tab, so controls that appear or become disabled while the trap is active are
 * taken into account.
 */
const focusableIn = (container: Element): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(
    (element) => !element.hasAttribute("disabled") && !element.closest('[hidden], [aria-hidden="true"]'),
  );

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
    // Read before the focus moves, or the cleanup would send it back into the container.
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
      // With controls a, b and c, Tab on c leads to a and Shift+Tab on a leads to c. On b the
      // browser moves the focus itself. From the container, Tab leads to a and Shift+Tab to c.
      // Without any control `to` is undefined, and Tab is left to the browser.
      const [from, to] = event.shiftKey ? [all[0], all.at(-1)] : [all.at(-1), all[0]];
      if (!to || (document.activeElement !== from && document.activeElement !== container)) return;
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
