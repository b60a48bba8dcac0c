/** Closes what is open by a press outside of it, by Escape, by both, or by neither. */
import { type RefObject, useEffect, useRef } from "react";

export interface DismissOptions {
  active: boolean;
  onDismiss(): void;
  outside?: boolean;
  escape?: boolean;
}

/**
 * The listeners are on the document only while `active` holds. A new `onDismiss` doesn't set them
 * up again, because they call it through the ref that each render renews.
 */
export function useDismiss(
  ref: RefObject<Element | null>,
  { active, onDismiss, outside = true, escape: onEscape = true }: DismissOptions,
): void {
  const dismiss = useRef(onDismiss);
  dismiss.current = onDismiss;

  useEffect(() => {
    if (!active) return;
    const press = (event: PointerEvent) => {
      // While the ref holds no element, a press dismisses nothing, since inside and outside can't
      // be told apart. Escape needs no element.
      if (outside && ref.current && !ref.current.contains(event.target as Node)) dismiss.current();
    };
    const key = (event: KeyboardEvent) => {
      if (onEscape && event.key === "Escape") dismiss.current();
    };
    document.addEventListener("pointerdown", press);
    document.addEventListener("keydown", key);
    return () => {
      document.removeEventListener("pointerdown", press);
      document.removeEventListener("keydown", key);
    };
  }, [active, outside, onEscape, ref]);
}
