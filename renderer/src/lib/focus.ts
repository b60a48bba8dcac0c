/** Moves the focus when the control that had it is gone, so that it does not fall to the page's body. */
import { useEffect, useRef } from "react";
import { findControls } from "#ui/helpers/keepFocusNear.ts";

function focusStart(container: HTMLElement | null): void {
  const start =
    container?.querySelector<HTMLElement>("[data-start]") ?? container?.querySelector<HTMLElement>("h1, h2");
  if (start?.matches("h1, h2")) start.tabIndex = -1;
  start?.focus();
}

/**
 * For a container that shows one step after another: at each step, its element with `data-start` or else its
 * heading gets the focus. While `step` is undefined, the focus stays where it is.
 */
export function useStepFocus<Container extends HTMLElement>(step: unknown) {
  const container = useRef<Container>(null);
  useEffect(() => {
    if (step !== undefined) focusStart(container.current);
  }, [step]);
  return container;
}

/**
 * When a page that lay over another closes, the focus returns to where it was before that opened. If that is gone too, or
 * the window has opened with the page, it goes to the element with `data-start` or else the first control in `orInto`.
 */
export function useFocusReturn(
  isOpen: boolean,
  { except, orInto }: { except: string; orInto: string },
): void {
  const before = useRef<HTMLElement>(null);
  const wasOpen = useRef(false);
  useEffect(() => {
    if (isOpen) {
      wasOpen.current = true;
      return;
    }
    const isLost = () => document.activeElement === document.body;
    if (isLost()) before.current?.focus();
    // A screen may still place the focus itself, and to look for a control now would lay the page out once more.
    if (wasOpen.current)
      requestAnimationFrame(() => {
        const container = isLost() && document.querySelector(orInto);
        if (container)
          (container.querySelector<HTMLElement>("[data-start]") ?? findControls(container)[0])?.focus();
      });
    wasOpen.current = false;
    const remember = ({ target }: Pick<FocusEvent, "target">) => {
      if (target instanceof HTMLElement && target !== document.body && !target.closest(except))
        before.current = target;
    };
    // A screen that takes the focus as it opens does so before anybody listens.
    remember({ target: document.activeElement });
    document.addEventListener("focusin", remember);
    return () => document.removeEventListener("focusin", remember);
  }, [isOpen, except, orInto]);
}
