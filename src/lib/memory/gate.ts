/** Whether memory may be changed in the privacy mode on screen. */
import { useLayoutEffect, useRef, useState } from "react";
import { sessionStore } from "#ui/helpers/storage.ts";
import { ACTIVE_PRIVACY_KEY, getActivePrivacyMode } from "../api/privacyMode.ts";

/** Only the exact value counts: a stored text that is no mode pauses memory too. */
export const isMemoryOpen = (): boolean => getActivePrivacyMode() === "smart";

/**
 * With the way to open it. Who chats in private wants to delete what is remembered, too. The mode is that of the chat that
 * was on screen last: it keeps its own, which counts again once it is back.
 */
export function useMemoryGate(): [isOpen: boolean, open: () => void] {
  const [, setOpenings] = useState(0);
  const chosen = useRef<string>(undefined);
  // Other pages ask models, in the mode that was chosen. After a sign-out there is nothing to put back.
  useLayoutEffect(() => {
    // This page was drawn before the last one has put the mode back.
    setOpenings((count) => count + 1);
    return () => {
      if (chosen.current && sessionStore.get(ACTIVE_PRIVACY_KEY) === "smart")
        sessionStore.set(ACTIVE_PRIVACY_KEY, chosen.current);
    };
  }, []);
  const open = () => {
    chosen.current ??= getActivePrivacyMode();
    sessionStore.set(ACTIVE_PRIVACY_KEY, "smart");
    setOpenings((count) => count + 1);
  };
  return [isMemoryOpen(), open];
}
