/** Puts the focus on what a page is there for, so that going on takes one key. Whoever is somewhere in the page stays there. */
import { type RefObject, useEffect } from "react";

export function useFirstFocus(control: RefObject<HTMLElement | null>, isReady: boolean): void {
  useEffect(() => {
    if (!isReady) return;
    const page = control.current?.closest("main");
    const { activeElement } = document;
    if (activeElement === page || !page?.contains(activeElement))
      control.current?.focus({ preventScroll: true });
  }, [control, isReady]);
}
