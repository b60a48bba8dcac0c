/** Tells floating controls how tall the composer is, and keeps it above a phone's keyboard. */
import { type RefObject, useEffect } from "react";

/**
 * Two effects share the composer's element: one publishes its height as a CSS variable on the
 * root, the other pads it on a phone by what the keyboard covers. Both undo their work on cleanup.
 */
const HEIGHT_VARIABLE = "--dw-composer-h";
const MOST_COVERED = 0.4;

export function useComposerSize(region: RefObject<HTMLElement | null>, isMobile: boolean): void {
  useEffect(() => {
    const element = region.current;
    if (!element || typeof ResizeObserver === "undefined") return;
    const { style } = document.documentElement;
    const observer = new ResizeObserver(() =>
      style.setProperty(HEIGHT_VARIABLE, `${Math.ceil(element.getBoundingClientRect().height)}px`),
    );
    // With the border box, new padding from the effect below counts as a change of size too.
    observer.observe(element, { box: "border-box" });
    return () => {
      observer.disconnect();
      style.removeProperty(HEIGHT_VARIABLE);
    };
  }, [region]);

  useEffect(() => {
    const [element, viewport] = [region.current, window.visualViewport];
    if (!isMobile || !element || !viewport) return;
    const pad = () => {
      // In a window 800 high, a viewport of 500 at offset 0 gives 300; one of 350 would give 450
      // and is held at 320.
      const covered = Math.min(
        window.innerHeight - viewport.height - viewport.offsetTop,
        window.innerHeight * MOST_COVERED,
      );
      element.style.paddingBottom = covered >= 1 ? `${covered}px` : "";
    };
    const listening = new AbortController();
    for (const event of ["resize", "scroll"])
      viewport.addEventListener(event, pad, { signal: listening.signal });
    return () => {
      listening.abort();
      element.style.paddingBottom = "";
    };
  }, [region, isMobile]);
}
