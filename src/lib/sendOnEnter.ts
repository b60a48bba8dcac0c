/** Which key sends a text of several lines. */
import type { KeyboardEvent } from "react";
import { isComposingKey } from "#ui/index.ts";

/** Its keyboard has no Shift+Enter. Who has another keyboard sends with Ctrl+Enter. */
export const isOnTouchScreen = (): boolean =>
  window.matchMedia?.("(hover: none) and (pointer: coarse)").matches ?? false;

/** Enter, while Shift+Enter begins a new line. On a touch screen Enter does so, and the button beside the text sends. */
function isSendKey(event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey, metaKey, ctrlKey } = event;
  if (key !== "Enter" || shiftKey || isComposingKey(event)) return false;
  return metaKey || ctrlKey || (!altKey && !isOnTouchScreen());
}

export const sendOnEnter = (send: () => unknown) => (event: KeyboardEvent) => {
  if (!isSendKey(event)) return;
  event.preventDefault();
  void send();
};
