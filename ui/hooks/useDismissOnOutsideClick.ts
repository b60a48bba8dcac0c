/** Closes what is open by a press outside of it, and by Escape unless the caller handles that itself. */
import { type RefObject, useEffect, useRef } from "react";

export function useDismissOnOutsideClick(
  ref: RefObject<Element | null>,
  active: boolean,
  onDismiss: () => void,
  { escape: closesOnEscape = true } = {},
): void {
  const dismiss = useRef(onDismiss);
  dismiss.current = onDismiss;

  useEffect(() => {
    if (!active) return;
    const onPointerDown = (event: PointerEvent) => {
      if (ref.current && !ref.current.contains(event.target as Node)) dismiss.current();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (closesOnEscape && event.key === "Escape") dismiss.current();
    };
    document.addEventListener("pointerdown", onPointerDown);
    document.addEventListener("keydown", onKeyDown);
    return () => {
      document.removeEventListener("pointerdown", onPointerDown);
      document.removeEventListener("keydown", onKeyDown);
    };
  }, [active, closesOnEscape, ref]);
}
