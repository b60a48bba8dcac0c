/** Hands the workbench down to its parts. Each draws again only when what it picked has changed. */
import { createContext, useContext } from "react";
import { useStore } from "zustand";
import type { ChatState } from "./chatState.ts";
import type { Workbench } from "./workbench.ts";

export const WorkbenchContext = createContext<Workbench | null>(null);

export function useWorkbench(): Workbench {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error("This part of the chat stands outside of its workbench.");
  return workbench;
}

export const useChat = <T>(pick: (state: ChatState) => T): T => useStore(useWorkbench().store, pick);
