import type { KeyboardEvent } from "react";
import { isComposingKey } from "#ui/index.ts";

/** For a text of several lines: Enter sends it, and Shift+Enter begins a new line. */
export const sendOnEnter = (send: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== "Enter" || event.shiftKey || isComposingKey(event)) return;
  event.preventDefault();
  void send();
};
