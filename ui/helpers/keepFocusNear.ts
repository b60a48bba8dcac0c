/**
 * Whoever presses a control that then vanishes goes on at its place: the focus moves to what stands there now, or next
 * to it. One that is disabled while its action runs gets the focus back, and one that stays disabled gives it to its
 * neighbour. Code that knows a better place is quicker, and this leaves the focus there.
 */
import { FOCUSABLE_SELECTOR } from "../hooks/useFocusTrap.ts";

interface Gap {
  parent: Node;
  previous: Node | null;
  next: Node | null;
}

interface Visited {
  control: Element;
  /** Where it stood, once it is gone. */
  gap?: Gap;
  wasDisabled?: boolean;
}

/** Time for whoever opened a dialog or a step to place the focus. */
const SETTLE_MS = 60;
/**
 * Most actions are over by then, also on a slow line, and their control can be pressed again. Whoever sees nothing happen
 * presses once more, and a neighbour that has the focus already would do the same to the next row.
 */
const ACTION_MS = 1_500;
/** When somebody else removes the field in which the user writes: their next space would press what has the focus. */
const WRITING_MS = 1_000;
const TEXT_FIELD = 'textarea, [role="textbox"], input:not([type="checkbox"], [type="radio"], [type="range"])';
const OVERLAY = '[role="dialog"], [role="alertdialog"], [role="menu"]';

const canTakeFocus = (element: HTMLElement): boolean =>
  element.tabIndex >= 0 && !element.matches(":disabled") && element.checkVisibility?.() !== false;

export const findControls = (part: Element): HTMLElement[] =>
  [...part.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(canTakeFocus);

function isBehind(gap: Gap, element: Node): boolean {
  const { previous, next } = gap;
  if (previous?.isConnected)
    return (
      Boolean(previous.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) &&
      !previous.contains(element)
    );
  if (next?.isConnected)
    return (
      next.contains(element) ||
      Boolean(next.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING)
    );
  return Boolean(gap.parent.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** Looks in the smallest part around the gap first. */
function findNear(gap: Gap): HTMLElement | undefined {
  for (let part = gap.parent as Element | null; part && part !== document.body; part = part.parentElement) {
    const all = findControls(part);
    const found = all.find((element) => isBehind(gap, element)) ?? all.at(-1);
    if (found) return found;
  }
}

/** Where to go on beside a control that stays disabled. Who has sent a form may write the next one. */
function findBeside(control: Element): HTMLElement | undefined {
  const fields =
    control instanceof HTMLButtonElement && control.type === "submit" ? control.form?.elements : [];
  const field = [...(fields ?? [])].find(
    (element) => element.matches("input, textarea") && canTakeFocus(element as HTMLElement),
  );
  if (field) return field as HTMLElement;
  return findNear({ parent: control.parentElement ?? document.body, previous: control, next: null });
}

/** Returns what ends it. */
export function keepFocusNear(): () => void {
  /** The control that was used last, and the last one outside of the dialog or menu that it stood in. */
  let visited: Visited[] = [];
  let isTouched = false;
  let wroteAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function visit(control: Element | null): void {
    const outside = control?.closest(OVERLAY)
      ? visited.filter(({ control: earlier }) => !earlier.closest(OVERLAY)).slice(0, 1)
      : [];
    visited = control ? [{ control }, ...outside] : [];
  }

  const restoreAfter = (delayMs: number) => {
    clearTimeout(timer);
    timer = setTimeout(restore, delayMs);
  };

  function restore(): void {
    // On a touch screen the focus would bring up the keyboard.
    if (isTouched || document.activeElement !== document.body) return;
    const stillWritingMs = wroteAt + WRITING_MS - Date.now();
    if (stillWritingMs > 0) {
      restoreAfter(stillWritingMs);
      return;
    }
    for (const { control, gap, wasDisabled } of visited) {
      if (control.isConnected) {
        const isLast = control === visited[0]?.control;
        if ((!isLast || wasDisabled) && control instanceof HTMLElement) {
          const next = canTakeFocus(control) ? control : isLast ? findBeside(control) : undefined;
          next?.focus({ preventScroll: true });
        }
        return;
      }
      const near = gap?.parent.isConnected ? findNear(gap) : undefined;
      if (near) {
        near.focus({ preventScroll: true });
        return;
      }
    }
  }

  const observer = new MutationObserver((changes) => {
    const [last] = visited;
    if (last && changes.some(({ type, target }) => type === "attributes" && target === last.control)) {
      const isDisabled = last.control.matches(":disabled");
      last.wasDisabled ||= isDisabled;
      if (!isDisabled || last.control.getAttribute("aria-busy") !== "true")
        restoreAfter(isDisabled ? ACTION_MS : SETTLE_MS);
    }
    for (const { removedNodes, target, previousSibling, nextSibling } of changes)
      for (const removed of removedNodes)
        for (const entry of visited)
          if (removed.contains(entry.gap?.parent ?? entry.control))
            entry.gap = { parent: target, previous: previousSibling, next: nextSibling };
    if (document.activeElement !== document.body || visited.every(({ gap }) => !gap)) return;
    restoreAfter(SETTLE_MS);
  });
  observer.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ["disabled", "aria-busy"],
  });

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener("focusin", ({ target }) => visit(target as Element), options);
  document.addEventListener(
    "keydown",
    (event) => {
      const { key, target } = event;
      const isInText = (target as Element).matches(TEXT_FIELD);
      // Enter that is held down has pressed its control. The one that has taken the focus since waits for a new press.
      if (event.repeat && key === "Enter" && !isInText) event.preventDefault();
      isTouched = false;
      const isWriting = isInText || (wroteAt > 0 && target === document.body);
      wroteAt = isWriting && (key.length === 1 || key === "Backspace") ? Date.now() : 0;
    },
    options,
  );
  document.addEventListener(
    "pointerdown",
    ({ target, pointerType }) => {
      isTouched = pointerType === "touch";
      // A press beside all controls gives the focus up.
      visit((target as Element).closest(FOCUSABLE_SELECTOR));
    },
    options,
  );
  return () => {
    clearTimeout(timer);
    observer.disconnect();
    listening.abort();
  };
}
