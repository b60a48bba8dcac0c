/** Whether memory may be changed in the privacy mode on screen. */
import { useLayoutEffect, useState } from "react";
import { isMemoryOpen, openMemory } from "../api/privacyMode.ts";

export { isMemoryOpen };

/** With the way to open it for as long as the page is shown. Who chats in private wants to delete what is remembered, too. */
export function useMemoryGate(): [isOpen: boolean, open: () => void] {
  const [, setOpenings] = useState(0);
  useLayoutEffect(() => {
    // This page was drawn before the last one has closed it.
    setOpenings((count) => count + 1);
    return () => openMemory(false);
  }, []);
  const open = () => {
    openMemory(true);
    setOpenings((count) => count + 1);
  };
  return [isMemoryOpen(), open];
}
