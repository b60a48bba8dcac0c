/** A control that is disabled while its action runs loses the focus; at the end it has it again. */
import { useLayoutEffect, useRef } from "react";

export function useKeptFocus(isBusy: boolean): void {
  const control = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (isBusy) control.current = document.activeElement;
    else if (document.activeElement === document.body && control.current instanceof HTMLElement)
      control.current.focus();
  }, [isBusy]);
}
